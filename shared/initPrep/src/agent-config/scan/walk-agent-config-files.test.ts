import { readdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { runUntilStopped } from "@orvane/forgebay-core/stop-signal";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { copyAgentConfigPath } from "../staging/copy-agent-config-path.ts";
import { walkAgentConfigFiles } from "./walk-agent-config-files.ts";

test("stops walking a folder when its signal aborts", async () => {
  const { root, write } = createTestProject();
  write({ a: "", b: "", c: "" });
  const controller = new AbortController();
  const found: string[] = [];
  const walking = runUntilStopped(controller.signal, async () => {
    for await (const { relativePath } of walkAgentConfigFiles({ sourcePath: root, onWarning: () => {} })) {
      found.push(relativePath);
      if (relativePath === "b") controller.abort(new Error("stopped"));
    }
  });
  await expect(walking).rejects.toThrow("stopped");
  expect(found).toEqual(["", "c", "b"]);
});

test("links to the person's own keys and passwords are left out, others are followed", async () => {
  const { root, write } = createTestProject();
  vi.stubEnv("HOME", root);
  onTestFinished(() => void vi.unstubAllEnvs());
  write({
    ".ssh/id_ed25519": "key",
    ".codex/auth.json": "{}",
    ".git-credentials": "https://mira:secret@git.example",
    "dotfiles/skills/review/SKILL.md": "",
    "dotfiles/shared/notes.md": "",
    "dotfiles/pgpass": "secret",
  });
  const link = (target: string, name: string) => symlinkSync(join(root, target), join(root, name));
  link("dotfiles/skills", "skills");
  link("dotfiles/pgpass", ".pgpass");
  const targets = {
    home: "",
    dotfiles: "dotfiles",
    keys: ".ssh",
    key: ".ssh/id_ed25519",
    codex: ".codex",
    git: ".git-credentials",
  };
  for (const [name, target] of Object.entries(targets)) link(target, `dotfiles/skills/review/${name}`);
  link("dotfiles/shared", "dotfiles/skills/review/shared");
  link(".ssh", "dotfiles/shared/keys");

  const found: string[] = [];
  const skipped: string[] = [];
  const onWarning = ({ message }: { message: string }) => void skipped.push(message);
  for await (const { relativePath } of walkAgentConfigFiles({ sourcePath: join(root, "skills"), onWarning }))
    found.push(relativePath);
  expect(found.sort()).toEqual(["", "review", "review/SKILL.md", "review/shared", "review/shared/notes.md"]);
  expect(skipped).toHaveLength(Object.keys(targets).length + 1);
  expect(skipped).toContain(
    `Skipped symbolic link to your own keys or passwords: ${root}/dotfiles/shared/keys → ${root}/.ssh`,
  );
});

test("skips files that are deleted during the walk", async () => {
  const { root, write } = createTestProject();
  write({ "skills/a": "", "skills/c": "" });
  symlinkSync("gone", join(root, "skills/b"));
  const copy = (sourcePath: string) =>
    copyAgentConfigPath({
      sourcePath,
      destinationPath: join(root, "copy"),
      inventoryAccumulator: null,
      inventoryDisplayPath: "",
      inventoryKind: "file",
      onWarning: () => rmSync(join(root, "skills/a")),
    });
  await copy(join(root, "skills"));
  expect(readdirSync(join(root, "copy"))).toEqual(["c"]);
  await expect(copy(join(root, "skills/a"))).rejects.toThrow("ENOENT");
});
