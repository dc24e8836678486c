import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { GitSigningDecision } from "@orvane/init-prep/git-access/git-signing-decision";
import type { GitSigningPayloadManifest } from "@orvane/init-prep/git-access/stage-git-signing-payload";
import type { BundleFiles } from "./bundle-files.ts";

const FOLDER = ".forgebay/git-signing";
/** Copies the private keys as files, since gpg would ask for their passphrases to export them. */
const IMPORT_KEYS = `mkdir -p -m 700 ~/.gnupg/private-keys-v1.d &&
gpg --batch --homedir "$0" --export | gpg --batch --import && cp "$0"/private-keys-v1.d/* ~/.gnupg/private-keys-v1.d`;

/** Returns the settings with which git signs, by repository. */
export async function installSigningKeys({
  bundle,
  gitSigningSetup,
  homeDir,
  run,
}: {
  bundle: BundleFiles;
  gitSigningSetup: GitSigningDecision | null;
  homeDir: string;
  /** Runs a command in the home folder. */
  run(command: string, ...args: string[]): Promise<string>;
}): Promise<Map<string, Record<string, string>>> {
  const { payloadArchivePath, payloadManifestPath, plan } = gitSigningSetup ?? {};
  if (!payloadArchivePath || !payloadManifestPath) return new Map();
  const { profiles } = bundle.takeManifest<GitSigningPayloadManifest>(payloadManifestPath);
  await mkdir(join(homeDir, FOLDER), { recursive: true, mode: 0o700 });
  await run("tar", "-xzpf", bundle.take(payloadArchivePath), "-C", FOLDER);

  const settings = new Map<string, Record<string, string>>();
  for (const { archivePaths, format, inputProfileId, signingKey, userEmail, userName } of profiles) {
    const keyPath = join(homeDir, FOLDER, archivePaths[0]!);
    if (format === "openpgp") {
      await run("sh", "-c", IMPORT_KEYS, keyPath);
      await run("gpg", "--batch", "--list-secret-keys", signingKey);
      await run("gpgconf", "--kill", "gpg-agent");
    } else {
      await run("ssh-keygen", "-y", "-f", keyPath);
    }
    settings.set(inputProfileId, {
      "user.name": userName,
      "user.email": userEmail,
      "user.signingkey": format === "openpgp" ? signingKey : `${keyPath}.pub`,
      "gpg.format": format,
      // Replaces the person's own signing program, such as a password manager's: its keys stayed on their computer.
      ...(format === "openpgp"
        ? { "gpg.program": "gpg", "gpg.openpgp.program": "gpg" }
        : { "gpg.ssh.program": "ssh-keygen" }),
      "commit.gpgsign": "true",
    });
  }
  return new Map(
    plan!.repos.flatMap(({ profileId, repoRelPath }) =>
      profileId ? [[repoRelPath, settings.get(profileId)!] as const] : [],
    ),
  );
}
