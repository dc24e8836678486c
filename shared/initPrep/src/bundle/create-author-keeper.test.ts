import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createAuthorKeeper } from "./create-author-keeper.ts";

const PRIVATE = "[user]\n\tname = Mira\n\temail = mira@home.example\n";
const WORK = "[user]\n\temail = mira@work.example\n";

test.each([
  [
    "a file for one folder",
    { ".gitconfig": `${PRIVATE}[includeIf "gitdir:~/work/"]\n\tpath = .work\n`, ".work": WORK },
    WORK,
  ],
  [
    "a file for another folder",
    { ".gitconfig": `${PRIVATE}[includeIf "gitdir:~/home/"]\n\tpath = .work\n`, ".work": WORK },
    "",
  ],
  ["a file that the repository names", { ".gitconfig": PRIVATE, ".work": WORK }, WORK, "[include]\n\tpath = ~/.work\n"],
  [
    "the repository's own settings",
    { ".gitconfig": `${PRIVATE}[include]\n\tpath = .work\n`, ".work": WORK },
    "",
    PRIVATE,
  ],
  ["a file that travels", { ".config/git/config": PRIVATE }, ""],
])("a machine knows as whom its person commits there: by %s", async (_place, files, added, own = "") => {
  const { createRepo, root, write } = createTestProject();
  createRepo("work/app");
  write(files);
  writeFileSync(join(root, "work/app/.git/config"), own, { flag: "a" });
  write({ "copy/config": "" });
  const keepAuthor = await createAuthorKeeper(root);
  await keepAuthor({ metadataRoot: join(root, "copy"), repoRoot: join(root, "work/app") });
  expect(readFileSync(join(root, "copy/config"), "utf8")).toBe(added);
});
