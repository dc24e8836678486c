import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { ensureGitRemoteSshKey, type GitKeyPlace } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import { writePrivateFile } from "@orvane/forgebay-core/private-file";
import type { RepoSshSetup } from "../git-access/repo-ssh-setup.ts";

const PRIVATE_KEY_PATH = "ssh/git-host/git_remote_ed25519";

/** Stages the SSH key for the Git hosts if the person wants that. Returns the setup with the key's new paths. */
export async function stageRepoSshSetup({
  repoSshSetup,
  stagingRoot,
  ...place
}: GitKeyPlace & { repoSshSetup: RepoSshSetup; stagingRoot: string }): Promise<{ repoSshSetup: RepoSshSetup }> {
  if (repoSshSetup.status !== "enabled") return { repoSshSetup };
  const { privateKeyPath, publicKeyPath } = await ensureGitRemoteSshKey(place);
  await writePrivateFile(join(stagingRoot, PRIVATE_KEY_PATH), await readFile(privateKeyPath));
  await writePrivateFile(join(stagingRoot, `${PRIVATE_KEY_PATH}.pub`), await readFile(publicKeyPath));
  return {
    repoSshSetup: {
      ...repoSshSetup,
      localVerificationStatus: repoSshSetup.localVerificationStatus || "pending",
      publicKeyPath: `${PRIVATE_KEY_PATH}.pub`,
      privateKeyBundlePath: PRIVATE_KEY_PATH,
    },
  };
}
