import { runProgram } from "../run-program.ts";

/** Making a key can wait for randomness. */
const GPG_TIMEOUT_MS = 120_000;

export interface GpgPlace {
  gpgHome: string;
  /** Laid over this program's own variables. */
  env?: NodeJS.ProcessEnv;
}

export interface GpgResult {
  code: number | null;
  stdout: string;
  stderr: string;
}

export async function runGpg({ gpgHome, args, env }: GpgPlace & { args: readonly string[] }): Promise<GpgResult> {
  const { exitCode, stdout, stderr } = await runProgram("gpg", args, {
    cwd: gpgHome,
    env: { ...process.env, ...env, GNUPGHOME: gpgHome },
    timeoutMs: GPG_TIMEOUT_MS,
  });
  return { code: exitCode, stdout, stderr: stderr.trim() };
}

/** `action` completes "gpg failed while …". */
export function assertGpgSuccess({ code, stderr }: GpgResult, action: string): void {
  if (code !== 0) throw new Error(`gpg failed while ${action}. ${stderr}`.trim());
}
