/*
 * Checks the cleanup against files written under a test root, judging it by what is left on disk
 * as well as by the counts it returns. The first test sends one request to project folders that
 * each match by a different field, next to entries that must survive. The second runs the
 * migration and the cleanup in turn, twice, to show that a cleanup leaves enough behind to keep
 * old state from coming back.
 */
import { readdirSync, symlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { resolveDesktopInitProjectsDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { migrateLegacyForgebayLocalState } from "@orvane/forgebay-core/legacy-state-migration";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { cleanupDestroyedDesktopProjectState } from "./cleanup-destroyed-project.ts";

test("deletes a destroyed machine's state, whichever field identifies it, and no other state", async () => {
  const { root, write } = createTestProject();
  const request = {
    accountScope: null,
    homeDir: root,
    alias: " API ",
    canonical: "fgb-1-api",
    projectFingerprint: "f1",
    projectId: "named",
    providerInstanceId: "i1",
  };
  expect(await cleanupDestroyedDesktopProjectState(request)).toEqual({
    ok: true,
    removedProjectDirs: 0,
    failedProjectDirs: [],
  });

  // `named` matches just by its folder name, and the next six by one stored field each:
  // `canonical` even has a foreign alias. `other` has values that all differ, `blank` has an empty
  // alias, and `file` becomes a plain file among the folders.
  const identities = {
    "named/desktop-init/logs/scan.meta.json": { codexExec: { codexHome: join(root, "codex"), finalThreadId: "t1" } },
    "named/desktop-init/logs/unfinished.meta.json": { codexExec: { codexHome: join(root, "codex") } },
    "alias/box.json": { alias: "api" },
    "repo-alias/desktop-init/desktop-prep-state.json": { repo: { alias: "Api" } },
    "canonical/init-state.json": { alias: "other", canonical: "fgb-1-api" },
    "fingerprint/init-state.json": { repo: { fingerprint: "f1" } },
    "sandbox/box.json": { sandboxId: "i1" },
    "provider/desktop-init/desktop-prep-state.json": { backendJob: { providerState: { providerInstanceId: "i1" } } },
    "other/box.json": { alias: "web", canonical: "c", fingerprint: "f2", providerInstanceId: "i2" },
    "blank/box.json": { alias: "" },
    file: {},
  };
  const projects = relative(root, resolveDesktopInitProjectsDir(request));
  write(
    Object.fromEntries(Object.entries(identities).map(([path, text]) => [join(projects, path), JSON.stringify(text)])),
  );
  write({ "elsewhere/box.json": JSON.stringify({ alias: "api" }) });
  // The agent's home has the threads of all projects.
  const threads = "codex/sessions/2026/12/31";
  // Only `t1` is named in the scan logs above. The log without a thread id must not cost `t2` its
  // file.
  write({ [`${threads}/rollout-t1.jsonl`]: "", [`${threads}/rollout-t2.jsonl`]: "" });
  // The link's target has a matching alias, yet a link isn't a directory entry, so both it and its
  // target stay.
  symlinkSync(join(root, "elsewhere"), join(root, projects, "link"));
  expect(await cleanupDestroyedDesktopProjectState(request)).toMatchObject({
    removedProjectDirs: 7,
    failedProjectDirs: [],
  });
  expect(readdirSync(join(root, projects)).sort()).toEqual(["blank", "file", "link", "other"]);
  expect(readdirSync(join(root, "elsewhere"))).toEqual(["box.json"]);
  expect(readdirSync(join(root, threads))).toEqual(["rollout-t2.jsonl"]);
  // A blank alias is refused even though the project id alone would match.
  await expect(cleanupDestroyedDesktopProjectState({ ...request, alias: " " })).rejects.toThrow("requires an alias");
});

test("legacy state isn't copied again after a cleanup", async () => {
  const { root: homeDir, write } = createTestProject();
  const account = { accountScope: createForgebayAccountScope({ viewerUserId: "mira" }), homeDir };
  const legacy = relative(homeDir, resolveDesktopInitProjectsDir({ accountScope: null, homeDir }));
  write({ [join(legacy, "p1/box.json")]: JSON.stringify({ alias: "api" }) });
  const cleanUp = () => cleanupDestroyedDesktopProjectState({ ...account, alias: "api", projectId: "p1" });
  await migrateLegacyForgebayLocalState(account);
  expect(await cleanUp()).toMatchObject({ removedProjectDirs: 1 });
  await migrateLegacyForgebayLocalState(account);
  // The folder still matches by its name `p1`, but nothing deletable is in it, so it doesn't
  // count.
  expect(await cleanUp()).toMatchObject({ removedProjectDirs: 0 });
});
