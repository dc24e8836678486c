import { mkdtemp, readdir, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { inFileTurn } from "../in-file-turn.ts";
import { type ProgramResult, runProgram } from "../run-program.ts";
import { takeTurnAt } from "./take-turn-at.ts";

/** Long, since making a key can wait for randomness. */
const GPG_TIMEOUT_MS = 120_000;

/** The sockets of gpg's agent may lie in its home, and have about 104 bytes for their path. */
const LONGEST_HOME_BYTES = 80;
const KILL_SERVICES = ["--kill", "all"];

export interface GpgPlace {
  gpgHome: string;
  /** More variables for gpg. They override this program's own. */
  env?: NodeJS.ProcessEnv;
}

export interface GpgResult {
  code: number | null;
  stdout: string;
  stderr: string;
}

/**
 * Lets only one program at a time use a gpg home: each stops gpg's agent when it has finished, and without the agent,
 * the others would find no key.
 */
export function takeGpgHomeTurn<Result>(gpgHome: string, step: () => Promise<Result>): Promise<Result> {
  return takeTurnAt(gpgHome, () => inFileTurn(`${gpgHome}.turn`, step));
}

export async function runGpg({ args, ...place }: GpgPlace & { args: readonly string[] }): Promise<GpgResult> {
  const { exitCode, stdout, stderr } = await runTool("gpg", args, place);
  return { code: exitCode, stdout, stderr: stderr.trim() };
}

/** Ends the services that gpg has started for a home: they would outlive this program. */
export async function stopGpgServices(place: GpgPlace): Promise<void> {
  // Ignores a missing gpgconf: the services end by themselves as soon as their sockets are gone.
  await runTool("gpgconf", KILL_SERVICES, place).catch(() => {});
}

/** Ends gpg's services and deletes their sockets and locks, so that the home can be moved. */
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
    // Ends gpg's agent, which would keep looking for its keys at this path.
    await run("gpgconf", KILL_SERVICES, link).catch(() => {});
    await rm(folder, { recursive: true, force: true });
  }
}
