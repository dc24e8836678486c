import { cpSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { adaptDrivers } from "./adapt-drivers.ts";

const STRIP = "my tools/strip.py";

test("git's drivers travel unless their program is only on this computer, and most become optional", async () => {
  const { git, root, write } = createTestProject();
  write({
    [STRIP]: "",
    "shop/config": '[Diff "Doc"]\n\ttextconv = /opt/doc\n',
    "shop/config.worktree": "",
    "shop/team": "",
    "copy/config": "",
  });
  const set = (file: string, settings: Readonly<Record<string, string>>) => {
    for (const [key, value] of Object.entries(settings)) git("shop", "config", "--file", file, key, value);
  };
  const stay = [
    '"/home/me/venv/bin/python" -m nbstripout',
    "'/Users/x y/bin/f' %f",
    "~/bin/f",
    '"$HOME/bin/f" %f',
    "LEVEL=1 /opt/x/f",
    "/usr/local/bin/f",
    `python3 '${root}/${STRIP}'`,
    `sh -c "cat |\n'${root}/${STRIP}'"`,
  ];
  const travel = [
    "nbstripout",
    "tools/clean.sh %f",
    "/usr/bin/env f",
    "sed '/password/d'\n# s|/home/me||",
    '"$(git rev-parse --show-toplevel)"/f',
  ];
  for (const [index, command] of [...stay, ...travel].entries())
    set("config", { [`filter.My v${index}.0.clean`]: command, [`filter.My v${index}.0.required`]: "true" });
  set("config", { "filter.lfs.process": "git-lfs filter-process", "filter.lfs.required": "true" });
  // The driver's name has to go with its command: with the name alone, git would fail at each merge.
  set("config", { "merge.notes.name": "Notes", "diff.renames": "true", "diff.git-crypt.textconv": "git-crypt diff" });
  set("config.worktree", { "merge.notes.driver": "/opt/notes/merge", "diff.word.textconv": "pandoc" });
  set("config", { "include.path": "team" });
  vi.stubEnv("HOME", root);
  onTestFinished(() => void vi.unstubAllEnvs());
  write({ ".gitconfig": '[filter "own"]\n\tclean = /opt/f\n\trequired\n' });
  set("team", { "filter.team.clean": "f", "filter.team.required": "true" });

  cpSync(join(root, "shop"), join(root, "copy"), { recursive: true });
  await adaptDrivers(join(root, "copy"), join(root, "shop/config"), join(root, "shop/config.worktree"));
  const list = (file: string) => git("copy", "config", "--file", file, "-z", "--list").split("\0").filter(Boolean);
  expect(list("config").sort()).toEqual(
    [
      ...travel.flatMap((command, index) => {
        const name = `filter.My v${stay.length + index}.0`;
        return [`${name}.clean\n${command}`, `${name}.required\nfalse`];
      }),
      ...["filter.lfs.process\ngit-lfs filter-process", "filter.lfs.required\ntrue", "diff.renames\ntrue"],
      ...["include.path\nteam", "filter.team.required\nfalse", "filter.own.required\nfalse"],
    ].sort(),
  );
  expect(list("config.worktree")).toEqual(["diff.word.textconv\npandoc"]);
});
