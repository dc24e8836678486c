import { dirname } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { recordGitRemoteSshHostVerification } from "@orvane/forgebay-core/git-access/git-remote-ssh-hosts";
import type { GitKeyPlace, GitRemoteSshKeyPair } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import { runGit } from "../git/run-command.ts";
import { gitEnvironment } from "../git/start-command.ts";
import type { RepoSshSetup } from "./repo-ssh-setup.ts";

const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/** Throws unless the Git hosts accept the account's key. Ignores the person's own Git and SSH settings and keys. */
export async function verifyRepoSshAccess({
  env,
  key: { privateKeyPath },
  place,
  repoSshSetup: { host, sshRemoteUrl, targets },
  timeoutMs,
}: {
  env: NodeJS.ProcessEnv;
  key: GitRemoteSshKeyPair;
  place: GitKeyPlace;
  repoSshSetup: RepoSshSetup;
  /** The time limit for each host. */
  timeoutMs: number;
}): Promise<void> {
  const folder = dirname(privateKeyPath);
  const verify = async (target: { host: string | null; sshRemoteUrl: string | null }, timeoutMessage: string) => {
    // The "--" keeps git from mistaking an address for an option.
    await runGit(folder, ["ls-remote", "--", target.sshRemoteUrl ?? "", "HEAD"], {
      env: isolate(env, privateKeyPath),
      maxBuffer: MAX_ANSWER_BYTES,
      ownGroup: true,
      timeoutMessage,
      timeoutMs,
    });
    await recordGitRemoteSshHostVerification(target.host ?? "", place);
  };
  if (!targets) return verify({ host, sshRemoteUrl }, `Timed out verifying repo SSH access to ${host}.`);
  for (const target of targets) {
    const name = `${target.relPath} on ${target.host}`;
    await verify(target, `Timed out verifying SSH access to ${name}.`).catch((error) => {
      throw new Error(`SSH access could not be verified for ${name}. ${errorMessage(error)}`, { cause: error });
    });
  }
}

function isolate(env: NodeJS.ProcessEnv, privateKeyPath: string): NodeJS.ProcessEnv {
  const ssh = [
    `ssh -F '/dev/null' -i '${privateKeyPath.replaceAll("'", "'\\''")}'`,
    "-o IdentitiesOnly=yes -o StrictHostKeyChecking=accept-new",
    // Prevents password prompts: a host might accept the person's password, and later refuse the machine.
    "-o BatchMode=yes",
    // Ends the attempt even if this process is killed meanwhile.
    "-o ConnectTimeout=60",
  ];
  return {
    ...gitEnvironment(env),
    GIT_CEILING_DIRECTORIES: dirname(privateKeyPath),
    GIT_CONFIG_COUNT: "0",
    GIT_CONFIG_GLOBAL: "/dev/null",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_PARAMETERS: undefined,
    GIT_SSH_COMMAND: ssh.join(" "),
    GIT_SSH_VARIANT: undefined,
  };
}
