import { mkdtemp, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { flushFiles } from "../flush-files.ts";
import { inFileTurn } from "../in-file-turn.ts";
import { linkIfFree } from "../link-if-free.ts";
import { type ProgramResult, runProgram } from "../run-program.ts";

const TIMEOUT_MS = 60_000;

/**
 * Makes an ed25519 key pair that needs no passphrase. Another Orvane program may make one at the same time: the
 * first to be in place stays. The caller has to check the exit code of ssh-keygen.
 */
export async function createSshKeyPair({
  comment,
  privateKeyPath,
}: {
  comment: string;
  privateKeyPath: string;
}): Promise<Pick<ProgramResult, "exitCode" | "stderr">> {
  const folder = await mkdtemp(join(dirname(privateKeyPath), ".new-"));
  try {
    const draft = join(folder, basename(privateKeyPath));
    const args = ["-t", "ed25519", "-f", draft, "-C", comment, "-N", ""];
    const result = await runProgram("ssh-keygen", args, { timeoutMs: TIMEOUT_MS });
    if (result.exitCode !== 0) return result;
    await flushFiles(folder);
    await whilePairRests(privateKeyPath, async () => {
      if (await linkIfFree(draft, privateKeyPath)) await rename(`${draft}.pub`, `${privateKeyPath}.pub`);
    });
    return result;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Runs a short step while no other program is moving the two files of a key pair into place. */
export function whilePairRests<Result>(privateKeyPath: string, step: () => Promise<Result>): Promise<Result> {
  return inFileTurn(`${privateKeyPath}.turn`, step);
}
