import { homedir } from "node:os";
import { captureShellEnvironment } from "./shell-environment.ts";

/**
 * Git starts the person's filters, such as Git LFS, by their names. A client that was opened from the Dock has the PATH of macOS
 * alone, and would find none. Gives this process that of the person's shell, once; others get it from here.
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
    // The shell may have been too slow for once.
    if (!(await adoption)) adoption = null;
  };

  async function adopt(): Promise<boolean> {
    const shell = await captureShellEnvironment({ cwd: homedir(), env, platform });
    if (shell.captured && shell.env.PATH) env.PATH = shell.env.PATH;
    return shell.captured;
  }
}
