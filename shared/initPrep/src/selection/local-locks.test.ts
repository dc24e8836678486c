import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitProjectDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { readLocalLocks } from "./local-locks.ts";

const cliLock = { pid: 7, args: ["init", 1, "--yes"], cwd: "/shop", createdAt: "now" };

test.each([
  ["no lock", null, null, []],
  [
    "the lock of another user's running process",
    { pid: 1, surface: "desktop", action: "local_prep", cwd: "/shop" },
    null,
    ["live desktop init local_prep in /shop (pid 1)"],
  ],
  ["a desktop lock whose process has ended", { pid: 9 }, null, ["stale fgb init init in (unknown) (pid 9)"]],
  ["the command-line tool's lock", null, cliLock, ["live fgb init --yes in /shop (pid 7)"]],
  ["locks with invalid fields", { pid: 0 }, { ...cliLock, createdAt: " " }, []],
  ["damaged lock files", [], "x", []],
])("reads %s", async (_name, desktopLock, commandLock, expected) => {
  const { root } = createTestProject();
  const place = { accountScope: null, homeDir: root, projectId: "p1" };
  const projectDir = resolveDesktopInitProjectDir(place);
  mkdirSync(join(projectDir, "desktop-init"), { recursive: true });
  if (desktopLock) writeFileSync(join(projectDir, "desktop-init/desktop-init.lock.json"), JSON.stringify(desktopLock));
  if (commandLock) writeFileSync(join(projectDir, "init.lock.json"), JSON.stringify(commandLock));
  const processProbe = {
    kill(pid: number) {
      if (pid === 7) return true;
      throw Object.assign(new Error(), { code: pid === 1 ? "EPERM" : "ESRCH" });
    },
  } as ProcessProbe;
  const { records, status } = await readLocalLocks(place, processProbe);
  expect(records.map((record) => `${record.status} ${record.holder}`)).toEqual(expected);
  expect(status).toBe(expected[0]?.split(" ")[0] ?? "none");
});
