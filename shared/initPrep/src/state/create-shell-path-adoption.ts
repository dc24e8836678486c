import { homedir } from "node:os";
import { captureShellEnvironment } from "./shell-environment.ts";

/**
 * On macOS, gives this process and the programs that it starts the PATH of the person's shell, once. A client that was
 * opened from the Dock has only the default PATH, on which git doesn't find the person's filters, such as Git LFS.
 */
export function createShellPathAdoption({
  env = process.env,
  platform = process.platform,
}: {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
} = {}): () => Promise<void> {
  let adoption: Promise<boolean> | null = null;
  return async () => {
    if (platform !== "darwin") return;
    adoption ??= adopt();
    // The shell may only have been too slow, so the next call tries again.
    if (!(await adoption)) adoption = null;
  };

  async function adopt(): Promise<boolean> {
    const shell = await captureShellEnvironment({ cwd: homedir(), env, platform });
    if (shell.captured && shell.env.PATH) env.PATH = shell.env.PATH;
    return shell.captured;
  }
}
