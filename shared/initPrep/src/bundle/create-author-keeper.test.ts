import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createAuthorKeeper } from "./create-author-keeper.ts";

const PRIVATE = "[user]\n\tname = Mira\n\temail = mira@home.example\n";
const WORK = "[user]\n\temail = mira@work.example\n";

test.each([
  [
    "an include for this folder",
    { ".gitconfig": `${PRIVATE}[includeIf "gitdir:~/work/"]\n\tpath = .work\n`, ".work": WORK },
    WORK,
  ],
  [
    "an include for another folder",
    { ".gitconfig": `${PRIVATE}[includeIf "gitdir:~/home/"]\n\tpath = .work\n`, ".work": WORK },
    "",
  ],
  [
    "an include in the repository's settings",
    { ".gitconfig": PRIVATE, ".work": WORK },
    WORK,
    "[include]\n\tpath = ~/.work\n",
  ],
  [
    "an author in the repository's settings",
    { ".gitconfig": `${PRIVATE}[include]\n\tpath = .work\n`, ".work": WORK },
    "",
    PRIVATE,
  ],
  ["an author in a file that travels", { ".config/git/config": PRIVATE }, ""],
])("commits on the machine have the same author as here, with %s", async (_place, files, added, own = "") => {
  const { createRepo, root, write } = createTestProject();
  createRepo("work/app");
  write(files);
  writeFileSync(join(root, "work/app/.git/config"), own, { flag: "a" });
  write({ "copy/config": "" });
  const keepAuthor = await createAuthorKeeper(root);
  await keepAuthor({ metadataRoot: join(root, "copy"), repoRoot: join(root, "work/app") });
  expect(readFileSync(join(root, "copy/config"), "utf8")).toBe(added);
});
