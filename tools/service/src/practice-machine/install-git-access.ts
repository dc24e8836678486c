import { cp, mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { GLOBAL_GIT_FILES, type GlobalGitManifest } from "@orvane/init-prep/bundle/copy-global-git-config";
import { ignoreExit, runCommand } from "@orvane/init-prep/git/run-command";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import type { BundleFiles } from "./bundle-files.ts";
import { installSigningKeys } from "./install-signing-keys.ts";

const GIT_HOST_KEY = ".ssh/forgebay_git_remote_ed25519";
/** Doesn't use "~": ssh itself resolves that to the home folder of the computer's account, whatever HOME says. */
const SSH_COMMAND = `ssh -i "$HOME"/${GIT_HOST_KEY} -o IdentitiesOnly=yes -o UserKnownHostsFile="$HOME"/.ssh/known_hosts -o StrictHostKeyChecking=accept-new`;

/** Without a key, signing would make commits and tags fail. */
const UNSIGNED = { "commit.gpgsign": "false", "tag.gpgsign": "false" };

/** Installs the person's own Git settings. Repositories come later, as filters in the settings affect their files. */
export async function installGitSettings(bundle: BundleFiles, homeDir: string): Promise<void> {
  const { files } = bundle.takeManifest<GlobalGitManifest>("global-git/manifest.json");
  for (const { bundledPath, sizeBytes } of files) {
    const [path] = GLOBAL_GIT_FILES.find(([, name]) => name === bundledPath)!;
    await copyPrivately(bundle.take(`global-git/${bundledPath}`, sizeBytes), join(homeDir, path));
  }
}

/** Gives the machine access to the person's Git hosts and the person access to the machine. Also sets up signing. */
export async function installGitAccess({
  bundle,
  homeDir,
  manifest: { forgebayAccessPublicKeyPath, gitSigningSetup, projectRepos, repoSshSetup },
  projectRoot,
}: {
  bundle: BundleFiles;
  homeDir: string;
  manifest: InnerBundleManifest;
  projectRoot: string;
}): Promise<void> {
  const env = { ...process.env, HOME: homeDir, GNUPGHOME: undefined };
  const run = async (command: string, ...args: string[]) =>
    (await runCommand(command, args, { cwd: homeDir, env })).stdout.trim();
  const copy = (path: string, to: string) => copyPrivately(bundle.take(path), join(homeDir, to));

  await copy(forgebayAccessPublicKeyPath, ".ssh/authorized_keys");
  await run("ssh-keygen", "-l", "-f", ".ssh/authorized_keys");
  if (repoSshSetup.status === "enabled") {
    await copy(repoSshSetup.privateKeyBundlePath!, GIT_HOST_KEY);
    await copy(repoSshSetup.publicKeyPath!, `${GIT_HOST_KEY}.pub`);
    await run("ssh-keygen", "-y", "-f", GIT_HOST_KEY);
    await run("git", "config", "--global", "core.sshCommand", SSH_COMMAND);
  }

  const signingKeys = await installSigningKeys({ bundle, gitSigningSetup, homeDir, run });
  for (const { relPath, repoSshSetup: access } of projectRepos) {
    const git = (...args: string[]) => run("git", "-C", join(projectRoot, relPath), ...args);
    if (access.status === "enabled" && access.convertHttpsOriginToSsh) {
      await git("config", "remote.origin.url", access.sshRemoteUrl!);
    }
    const signs = await git("config", "--type=bool", "commit.gpgsign").catch(ignoreExit(1));
    const settings = signingKeys.get(relPath) ?? (signs === "true" ? UNSIGNED : {});
    for (const [name, value] of Object.entries(settings)) await git("config", "--replace-all", name, value);
  }

  // The global settings, for submodules and new repositories. Read in "/", as the home folder may lie in a repository.
  const readGeneral = (...query: string[]) => run("git", "-C", "/", "config", ...query).catch(ignoreExit(1));
  if ((await readGeneral("--type=bool", "commit.gpgsign")) !== "true") return;
  const email = await readGeneral("user.email");
  const keys = [...signingKeys.values()];
  const key = keys.find((each) => each["user.email"] === email) ?? keys[0] ?? UNSIGNED;
  for (const [name, value] of Object.entries(key)) {
    // The person's name and email stay as they are.
    if (name === "user.name" || name === "user.email") continue;
    await run("git", "config", "--file", ".gitconfig", "--replace-all", name, value);
  }
}

async function copyPrivately(source: string, destination: string): Promise<void> {
  await mkdir(dirname(destination), { recursive: true, mode: 0o700 });
  await cp(source, destination);
}
