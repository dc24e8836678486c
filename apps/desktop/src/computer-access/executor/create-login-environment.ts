import { TIMED_OUT, untilAborted, within } from "@orvane/forgebay-core/time-limit";
import { createByteStore } from "./create-byte-store.ts";
import { startProcessGroup } from "./start-process-group.ts";

export interface LoginEnvironmentDeps {
  baseEnvironment: NodeJS.ProcessEnv;
  home: string;
  log(message: string): void;
  shell: string;
}

const CAPTURE_TIMEOUT_MS = 10_000;
const CAPTURE_BYTES = 4 * 1024 ** 2;
const MARKER = "__ORVANE_COMPUTER_ACCESS_ENV__";
/** Variables meant for the client itself. They could confuse the programs that agents run. */
const OWN_VARIABLE = /^(?:ELECTRON|FORGEBAY|ORVANE)_/;

/** The environment of the person's own terminal: a client started from the dock inherits almost no variables. */
export function createLoginEnvironment(deps: LoginEnvironmentDeps) {
  let captured: NodeJS.ProcessEnv | null = null;
  return {
    /** If the signal aborts before the login shell has answered, resolves at once with the client's own environment. */
    async resolve(signal: AbortSignal): Promise<NodeJS.ProcessEnv> {
      if (captured) return captured;
      const environment = parseLoginEnvironment(await captureEnvironment(deps, signal).catch(() => ""));
      if (environment) {
        captured = removeOwnVariables(environment);
        return captured;
      }
      if (!signal.aborted) deps.log("desktop_computer_access_login_environment_unavailable");
      return removeOwnVariables(deps.baseEnvironment);
    },
  };
}

/** Reads the variables after the marker; what start-up files print comes before it. Null if there are none. */
export function parseLoginEnvironment(output: string): NodeJS.ProcessEnv | null {
  const start = output.indexOf(MARKER);
  if (start < 0) return null;
  const entries = output
    .slice(start + MARKER.length)
    .split("\0")
    .flatMap((entry) => {
      const nameEnd = entry.indexOf("=");
      return nameEnd > 0 ? [[entry.slice(0, nameEnd), entry.slice(nameEnd + 1)]] : [];
    });
  return entries.length > 0 ? Object.fromEntries(entries) : null;
}

function removeOwnVariables(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const kept = Object.entries(environment).filter(([name, value]) => value !== undefined && !OWN_VARIABLE.test(name));
  return Object.fromEntries(kept);
}

/** Resolves with the shell's output as soon as the shell ends, its time is up or the signal aborts. */
async function captureEnvironment(
  { baseEnvironment: env, home: cwd, log, shell }: LoginEnvironmentDeps,
  signal: AbortSignal,
): Promise<string> {
  const script = `printf '%s' '${MARKER}'; env -0`;
  const group = startProcessGroup(shell, ["-l", "-i", "-c", script], { cwd, env, log, stderr: "ignore" });
  const output = createByteStore(CAPTURE_BYTES);
  group.child.stdout?.on("data", (chunk: Buffer) => output.add(chunk));
  const hasEnded = await untilAborted(within(group.ended, CAPTURE_TIMEOUT_MS), signal).then(
    (end) => end !== TIMED_OUT,
    () => false,
  );
  // Kills a shell that hangs, for example in a start-up file. If it has ended, its background processes go on.
  if (!hasEnded) group.kill();
  group.release();
  group.child.stdout?.destroy();
  return output.read().toString();
}
