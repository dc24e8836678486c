import { readFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { createSshKeyPair } from "@orvane/forgebay-core/git-access/create-ssh-key-pair";
import { ensureForgebaySshDir, type GitKeyPlace } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import { takeTurnAt } from "@orvane/forgebay-core/git-access/take-turn-at";
import { ensurePrivateFolder, writePrivateFile } from "@orvane/forgebay-core/private-file";
import { runCommand } from "../git/run-command.ts";

const KEYGEN_TIMEOUT_MS = 60_000;

/** Stages the public SSH key by which machines know this computer. The first call makes it, for the whole account. */
export async function ensureForgebayAccessPublicKey({
  stagingRoot,
  ...place
}: GitKeyPlace & { stagingRoot: string }): Promise<{ publicKeyPath: string; sizeBytes: number }> {
  const publicKey = (await readFile(await ensureKeyPair(place), "utf8")).trim();
  if (!publicKey) throw new Error("Machine access SSH public key is empty.");
  const line = `${publicKey}\n`;
  const publicKeyPath = join(await ensurePrivateFolder(join(stagingRoot, "ssh")), "forgebay-access.pub");
  await writePrivateFile(publicKeyPath, line);
  return { publicKeyPath, sizeBytes: Buffer.byteLength(line) };
}

/** Returns the path of the public key. */
async function ensureKeyPair({ accountScope, homeDir }: GitKeyPlace): Promise<string> {
  const privateKeyPath = join(await ensureForgebaySshDir(homeDir, accountScope), "mount_ed25519");
  const publicKeyPath = `${privateKeyPath}.pub`;
  await takeTurnAt(privateKeyPath, async () => {
    if (!(await exists(privateKeyPath))) {
      const { exitCode, stderr } = await createSshKeyPair({ comment: `forgebay-ssh@${hostname()}`, privateKeyPath });
      if (exitCode !== 0) throw new Error(stderr.trim() || `ssh-keygen exited ${exitCode}`);
    } else if (!(await exists(publicKeyPath))) {
      // Restores the public key instead of making a new pair: machines may know the old pair already.
      const args = ["-y", "-P", "", "-f", privateKeyPath];
      const { stdout } = await runCommand("ssh-keygen", args, { timeoutMs: KEYGEN_TIMEOUT_MS });
      await writePrivateFile(publicKeyPath, stdout);
    }
  });
  return publicKeyPath;
}
