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
/** Settings of the client, its family and its shell, which would lead an agent's programs astray. */
const OWN_VARIABLE = /^(?:ELECTRON|FORGEBAY|ORVANE)_/;

/** The environment that the person's own terminal would have: a client that starts from the dock has next to none. */
export function createLoginEnvironment(deps: LoginEnvironmentDeps) {
  let captured: NodeJS.ProcessEnv | null = null;
  return {
    /** The signal ends the wait, with whatever there is. */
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

/** Null without any variable behind the marker. Whatever start-up files print comes before it. */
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

/** What the shell has printed when it ends, when its time is up or when the signal fires. */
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
  // A start-up file may wait for an answer. What one has left running beside the ended shell may go on.
  if (!hasEnded) group.kill();
  group.release();
  group.child.stdout?.destroy();
  return output.read().toString();
}
