import { maySettingsHold } from "./may-settings-hold.ts";
import { ignoreExit, type RunCommandOptions, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";

/**
 * Settings that can make git run a program when it fetches or cleans up afterwards. Some can also make git send the
 * person's password to another server than the address names, or write a server's cookies into any file.
 */
const UNSAFE_SETTINGS = `^(${[
  "core\\..*(command|proxy|askpass)",
  "credential\\..*",
  "gc\\..*hook",
  "hook\\..*",
  "http\\..*(cookie.*|proxy|curloptresolve)",
  "protocol\\..*",
  "remote\\..*\\.(proxy|uploadpack|vcs)",
].join("|")})$`;
const UNSAFE_WORDS = /\[(?:credential|protocol)|askpass|command|cookie|curloptresolve|hook|proxy|uploadpack|vcs/i;

/**
 * Runs a git command that needs every object. Git fetches what a partial clone lacks, unless the repository itself
 * names a program or a proxy for that: it may come from anybody.
 */
export async function runFetchingGit(
  repoRoot: string,
  args: readonly string[],
  options: Omit<RunCommandOptions, "cwd" | "env">,
): Promise<void> {
  const isUnsafe = maySettingsHold(repoRoot, UNSAFE_WORDS) && (await hasUnsafeSettings(repoRoot));
  const env = { ...gitEnvironment(), GIT_TERMINAL_PROMPT: "0", ...(isUnsafe && INSPECTION_ENVIRONMENT) };
  await runGit(repoRoot, ["-c", "core.hooksPath=/dev/null", ...args], { ...options, env, ownGroup: true });
}

async function hasUnsafeSettings(repoRoot: string): Promise<boolean> {
  const query = ["config", "--show-scope", "--name-only", "-z", "--get-regexp", UNSAFE_SETTINGS];
  const settings = (await runGit(repoRoot, query).catch(ignoreExit(1)))?.split("\0") ?? [];
  return settings.some((item, index) => index % 2 === 0 && (item === "local" || item === "worktree"));
}
