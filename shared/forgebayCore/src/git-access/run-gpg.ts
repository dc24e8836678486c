import { mkdtemp, readdir, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { inFileTurn } from "../in-file-turn.ts";
import { type ProgramResult, runProgram } from "../run-program.ts";
import { takeTurnAt } from "./take-turn-at.ts";

/** Making a key can wait for randomness. */
const GPG_TIMEOUT_MS = 120_000;

/** The sockets of gpg's agent may lie in its home, and have about 104 bytes for their path. */
const LONGEST_HOME_BYTES = 80;
const KILL_SERVICES = ["--kill", "all"];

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

/**
 * Has all programs use a home one after the other: whoever is done ends gpg's agent, without which others would find no key.
 */
export function takeGpgHomeTurn<Result>(gpgHome: string, step: () => Promise<Result>): Promise<Result> {
  return takeTurnAt(gpgHome, () => inFileTurn(`${gpgHome}.turn`, step));
}

export async function runGpg({ args, ...place }: GpgPlace & { args: readonly string[] }): Promise<GpgResult> {
  const { exitCode, stdout, stderr } = await runTool("gpg", args, place);
  return { code: exitCode, stdout, stderr: stderr.trim() };
}

/** Ends what gpg has started for a home once it's idle: it would outlive this program. */
export async function stopGpgServices(place: GpgPlace): Promise<void> {
  // Without gpgconf they end by themselves, as soon as their sockets are gone.
  await runTool("gpgconf", KILL_SERVICES, place).catch(() => {});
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

async function runTool(command: string, args: readonly string[], { gpgHome, env }: GpgPlace): Promise<ProgramResult> {
  const run = (program: string, options: readonly string[], path: string) =>
    runProgram(program, options, {
      cwd: gpgHome,
      env: { ...process.env, ...env, GNUPGHOME: path },
      timeoutMs: GPG_TIMEOUT_MS,
    });
  if (Buffer.byteLength(gpgHome) <= LONGEST_HOME_BYTES) return run(command, args, gpgHome);
  const folder = await mkdtemp(join(tmpdir(), "gpg-"));
  const link = join(folder, "home");
  try {
    await symlink(gpgHome, link);
    return await run(command, args, link);
  } finally {
    // The agent would go on looking for its keys at this path.
    await run("gpgconf", KILL_SERVICES, link).catch(() => {});
    await rm(folder, { recursive: true, force: true });
  }
}
