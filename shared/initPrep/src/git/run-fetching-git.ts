import { maySettingsHold } from "./may-settings-hold.ts";
import { ignoreExit, type RunCommandOptions, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";

/**
 * Settings that name a program for git to run when it fetches or tidies up after that, or allow one as an address. Some lead
 * it to another server than the address says, which would get the person's password, or let a server's cookies into any file.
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
 * Runs git where it needs every object. It fetches what a partial clone lacks, unless the repository itself names a
 * program or a proxy for that: nobody vouches for it.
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
