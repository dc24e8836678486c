import { symlinkSync } from "node:fs";
import { join } from "node:path";
import type { TestProject } from "@orvane/init-prep/testing/create-test-project";

/** The content of files that must not reach a machine. */
export const SECRET = "stays with Mira";

const LFS_SETTINGS = `
[filter "lfs"]
	clean = git-lfs clean -- %f
	smudge = git-lfs smudge -- %f
	process = git-lfs filter-process
	required = true
`;

/**
 * Fills a folder with the repositories "api" and "web", and with what makes projects hard to move: a submodule, a clone
 * and a linked worktree, Git LFS, a password in a tracked file, sources in a folder called build, links, and keys here
 * and there.
 */
export function fillProject({ createRepo, git, root, write }: TestProject, folder: string): void {
  const inProject = (files: Readonly<Record<string, string>>) =>
    write(Object.fromEntries(Object.entries(files).map(([path, content]) => [join(folder, path), content])));
  write({ ".gitconfig": LFS_SETTINGS });
  createRepo("lib", { "lib.c": "1\n" });
  createRepo(`${folder}/api`, {
    ".gitignore": ".env\n*.pem\n",
    "internal/build/info.go": "1\n",
    "settings.yml": "password:\n",
    "staged.txt": "1\n",
    "unstaged.txt": "1\n",
    "vendor/README.md": "",
  });
  git(`${folder}/api`, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", join(root, "lib"), "lib");
  git(`${folder}/api`, "commit", "--quiet", "--message=Second");
  createRepo(`${folder}/api/vendor/clone`);
  git(`${folder}/api`, "update-index", "--skip-worktree", "settings.yml");
  inProject({ "api/staged.txt": "2\n" });
  git(`${folder}/api`, "add", "staged.txt");

  createRepo(`${folder}/web`, {
    ".gitattributes": "*.bin filter=lfs diff=lfs merge=lfs -text\n",
    ".gitignore": ".env\n",
  });
  git(`${folder}/web`, "config", "filter.lfs.clean", "git-lfs clean -- %f");
  inProject({ "web/changed.bin": "1\0", "web/kept.bin": "1\0" });
  git(`${folder}/web`, "add", "--all");
  git(`${folder}/web`, "commit", "--quiet", "--message=Second");
  git(`${folder}/web`, "worktree", "add", "--quiet", "-b", "hotfix", "../web-hotfix");

  inProject({
    "api/development.pem": "key\n",
    "api/dist/app.js": `built, and ${SECRET}\n`,
    "api/internal/build/info.go": "2\n",
    "api/internal/build/version.go": "new\n",
    "api/lib/lib.c": "2\n",
    "api/lib/new.c": "new\n",
    "api/production.pem": SECRET,
    "api/settings.yml": `password: ${SECRET}\n`,
    "api/unstaged.txt": "2\n",
    "notes/node_modules/x.js": SECRET,
    "notes/plan.md": "# Plan\n",
    "notes/private.pem": SECRET,
    "web-hotfix/new.txt": SECRET,
    "web/app.asar": "no archive",
    "web/changed.bin": "2\0",
    "web/deploy.sh": SECRET,
    "web/my-credentials.json": SECRET,
  });
  symlinkSync("plan.md", join(root, folder, "notes/link.md"));
  symlinkSync("kept.bin", join(root, folder, "web/link.bin"));
}
