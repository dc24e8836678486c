import { cp, lstat, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import type { InnerBundleProjectRepo } from "@orvane/init-prep/bundle/create-project-repo-payloads";
import { ignoreExit, runGit } from "@orvane/init-prep/git/run-command";

/** Makes a repository and its working files as they were on the person's computer, out of an unpacked bundle. */
export async function rebuildRepository({
  bundleRoot,
  repo: { defaultBranch, lfsWorktreeManifestPath, payloadPath, repoHead },
  repoRoot,
}: {
  bundleRoot: string;
  /** The repository's entry in the bundle's manifest. */
  repo: Pick<InnerBundleProjectRepo, "defaultBranch" | "lfsWorktreeManifestPath" | "payloadPath" | "repoHead">;
  /** An empty folder, or one that isn't there. */
  repoRoot: string;
}): Promise<void> {
  const payload = (path: string) => join(bundleRoot, payloadPath, path);
  const git = (...args: string[]) => runGit(repoRoot, args, { env: ENVIRONMENT, timeoutMs: TIMEOUT_MS });
  const copy = async (from: string, to: string) => {
    if (await exists(payload(from))) await cp(payload(from), join(repoRoot, to), COPY_OPTIONS);
  };

  await mkdir(repoRoot, { recursive: true });
  const readSetting = ["config", "--file", payload("git-metadata/config"), "--default=sha1", "--get"];
  const objectFormat = await git(...readSetting, "extensions.objectFormat");
  await git("init", "--quiet", "--template=", `--object-format=${objectFormat}`);
  if (repoHead.branch) await git("symbolic-ref", "HEAD", `refs/heads/${repoHead.branch}`);
  if (repoHead.commit) {
    // Tells git where a shallow history ends. Otherwise, git would expect the earlier commits, too.
    await copy("git-metadata/shallow", ".git/shallow");
    // HEAD's commit may be on no branch, as with Jujutsu, which creates none by itself.
    await git("fetch", "--quiet", "--update-head-ok", payload("committed.git.bundle"), "+refs/*:refs/*", "HEAD");
    if (defaultBranch) {
      await git("symbolic-ref", "refs/remotes/origin/HEAD", `refs/remotes/origin/${defaultBranch}`);
    }
    if (!repoHead.branch) await git("update-ref", "--no-deref", "HEAD", repoHead.commit);
  }
  await copy("git-metadata", ".git");
  // Without sparse checkout for now: the patches may change files that it leaves out.
  const settings = ["-c", "core.logAllRefUpdates=false", "-c", "core.sparseCheckout=false"];
  if (repoHead.commit) await git(...settings, "reset", "--quiet", "--hard", repoHead.commit);

  const apply = async (name: string, ...options: string[]) => {
    const patch = payload(`dirty/${name}`);
    if (await exists(patch)) await git("apply", "--allow-empty", "--whitespace=nowarn", ...options, patch);
  };
  await apply("staged.patch", "--index");
  await apply("unstaged.patch");
  const submoduleRoots = await checkOutSubmodules(repoRoot, join(repoRoot, ".git"));
  await copy("unborn-files", ".");
  await makeRoom(payload("dirty/untracked-files"), repoRoot);
  await copy("dirty/untracked-files", ".");
  if (lfsWorktreeManifestPath) {
    // Large files: the history and the patches have only pointers to them.
    await copy("lfs-worktree/files", ".");
    // Drops the sizes in the index, which are the pointers': because of them, git would consider the files changed.
    for (const root of [repoRoot, ...submoduleRoots])
      await runGit(root, ["read-tree", await runGit(root, ["write-tree"])]);
  }
  const isSparse = await git("config", "--type=bool", "--default=false", "--get", "core.sparseCheckout");
  if (isSparse !== "true") return;
  // Without this, git would consider all files changed, and keep even those that the sparse checkout leaves out.
  await git("update-index", "-q", "--refresh");
  await git("sparse-checkout", "reapply");
}

const TIMEOUT_MS = 10 * 60_000;
const COPY_OPTIONS = { recursive: true, verbatimSymlinks: true };
const ENVIRONMENT = {
  ...process.env,
  // Nothing is downloaded: the bundle has the files.
  GIT_LFS_SKIP_SMUDGE: "1",
  // The settings that come with the bundle are for references in files, not in a reftable.
  GIT_DEFAULT_REF_FORMAT: "files",
  // Off, whatever the person has set: git would check out other commits in submodules than they had there.
  GIT_CONFIG_COUNT: "1",
  GIT_CONFIG_KEY_0: "submodule.recurse",
  GIT_CONFIG_VALUE_0: "false",
};

/** Removes what is in the way: in a submodule, a changed file may lie where the commit has a folder, or vice versa. */
async function makeRoom(changedRoot: string, repoRoot: string): Promise<void> {
  if (!(await exists(changedRoot))) return;
  for (const entry of await readdir(changedRoot, { recursive: true, withFileTypes: true })) {
    const place = join(repoRoot, relative(changedRoot, entry.parentPath), entry.name);
    const there = await lstat(place).catch(() => null);
    const isSameKind = there?.isDirectory() === entry.isDirectory() && !entry.isSymbolicLink();
    if (there && !isSameKind) await rm(place, { recursive: true });
  }
}

/** Points the submodules' git directories to their new places, checks the submodules out and returns their folders. */
async function checkOutSubmodules(repoRoot: string, gitDir: string): Promise<string[]> {
  const roots: string[] = [];
  const query = ["config", "--file", ".gitmodules", "-z", "--get-regexp", "^submodule\\..*\\.path$"];
  const settings =
    (await exists(join(repoRoot, ".gitmodules"))) && (await runGit(repoRoot, query).catch(ignoreExit(1)));
  for (const setting of settings ? settings.split("\0").filter(Boolean) : []) {
    const [key = "", path = ""] = setting.split("\n");
    const subGitDir = join(gitDir, "modules", key.slice("submodule.".length, -".path".length));
    const subRoot = join(repoRoot, path);
    // Git has created the folder already, unless the person had deleted it.
    if (!(await exists(subGitDir)) || !(await exists(subRoot))) continue;
    await writeFile(join(subRoot, ".git"), `gitdir: ${relative(subRoot, subGitDir)}\n`);
    await runGit(repoRoot, [
      "config",
      "--file",
      join(subGitDir, "config"),
      "core.worktree",
      relative(subGitDir, subRoot),
    ]);
    await runGit(subRoot, ["reset", "--quiet", "--hard"], { env: ENVIRONMENT });
    roots.push(subRoot, ...(await checkOutSubmodules(subRoot, subGitDir)));
  }
  return roots;
}
