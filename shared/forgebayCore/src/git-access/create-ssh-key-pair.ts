import { mkdtemp, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { flushFiles } from "../flush-files.ts";
import { inFileTurn } from "../in-file-turn.ts";
import { linkIfFree } from "../link-if-free.ts";
import { type ProgramResult, runProgram } from "../run-program.ts";

const TIMEOUT_MS = 60_000;

/**
 * Makes an ed25519 key pair that needs no passphrase. Another program of the family may make one at the same time: the
 * first to be in place stays. The caller looks at how ssh-keygen ended.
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

/** Runs a short step while no program puts a pair in place there, one half after the other. */
export function whilePairRests<Result>(privateKeyPath: string, step: () => Promise<Result>): Promise<Result> {
  return inFileTurn(`${privateKeyPath}.turn`, step);
}
