import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { type ProgramResult, runProgram } from "../run-program.ts";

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

export async function runGpg({ args, ...place }: GpgPlace & { args: readonly string[] }): Promise<GpgResult> {
  const { exitCode, stdout, stderr } = await runTool("gpg", args, place);
  return { code: exitCode, stdout, stderr: stderr.trim() };
}

/** Ends what gpg has started for a home once it's idle: it would outlive this program. */
export async function stopGpgServices(place: GpgPlace): Promise<void> {
  // Without gpgconf they end by themselves, as soon as their sockets are gone.
  await runTool("gpgconf", ["--kill", "all"], place).catch(() => {});
}

/** Also forgets them, so that the home can move: these programs know no other place, and keep theirs locked. */
export async function releaseGpgHome(place: GpgPlace): Promise<void> {
  await stopGpgServices(place);
  const paths = await readdir(place.gpgHome, { recursive: true });
  const traces = paths.filter((path) => /^(?:S\.|\.#)|\.lock$/.test(basename(path)));
  await Promise.all(traces.map((path) => rm(join(place.gpgHome, path), { force: true })));
}

/** `action` completes "gpg failed while …". */
export function assertGpgSuccess({ code, stderr }: GpgResult, action: string): void {
  if (code !== 0) throw new Error(`gpg failed while ${action}. ${stderr}`.trim());
}

function runTool(command: string, args: readonly string[], { gpgHome, env }: GpgPlace): Promise<ProgramResult> {
  return runProgram(command, args, {
    cwd: gpgHome,
    env: { ...process.env, ...env, GNUPGHOME: gpgHome },
    timeoutMs: GPG_TIMEOUT_MS,
  });
}
