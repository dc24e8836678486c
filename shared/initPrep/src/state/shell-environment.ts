import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  DESKTOP_INIT_SHELL_ENV_CAPTURE_MAX_BYTES,
  DESKTOP_INIT_SHELL_ENV_CAPTURE_TIMEOUT_MS,
} from "@orvane/forgebay-core/init-contract/bundle";
import { runCommand } from "../git/run-command.ts";

export interface ShellEnvironment {
  captured: boolean;
  env: NodeJS.ProcessEnv;
  /** Why the shell's variables are missing; null if they aren't. */
  reason: string | null;
}

/** The variables that the user's own start-up files set: a client started from the desktop knows none of them. */
export async function captureShellEnvironment({
  cwd,
  env,
  platform = process.platform,
}: {
  cwd: string;
  env: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}): Promise<ShellEnvironment> {
  if (platform !== "darwin" && platform !== "linux") return { captured: false, env, reason: "unsupported_platform" };
  try {
    const { stdout } = await runCommand(env.SHELL?.trim() || "/bin/sh", ["-lc", "env -0"], {
      cwd,
      env,
      maxBuffer: DESKTOP_INIT_SHELL_ENV_CAPTURE_MAX_BYTES,
      timeoutMs: DESKTOP_INIT_SHELL_ENV_CAPTURE_TIMEOUT_MS,
    });
    const variables = stdout.split("\0").flatMap((entry) => {
      const end = entry.indexOf("=");
      // Start-up files may have printed something before the first variable.
      const start = entry.lastIndexOf("\n", end) + 1;
      return end > start ? [[entry.slice(start, end), entry.slice(end + 1)]] : [];
    });
    return { captured: true, env: { ...env, ...Object.fromEntries(variables) }, reason: null };
  } catch (error) {
    return { captured: false, env, reason: errorMessage(error) };
  }
}
