import { tmpdir } from "node:os";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { runGit } from "./run-command.ts";

interface UnusableGit {
  code: "git_unavailable" | "repo_unreadable";
  summary: string;
  /** What the person can do. */
  action: string;
  /** The message of the underlying error. */
  reason: string;
}

/** Git can't read a folder. The message has all details for people, and pages may show them one by one. */
export class UnusableGitError extends Error {
  override readonly name = "UnusableGitError";
  readonly details: UnusableGit;

  constructor(details: UnusableGit) {
    super(`${details.summary} ${details.action} ${details.reason}`);
    this.details = details;
  }
}

/** Call this after git has failed in a repository. Throws if git can't run on this computer at all. */
export async function assertGitRuns(platform: NodeJS.Platform = process.platform): Promise<void> {
  try {
    await runGit(tmpdir(), ["--version"]);
  } catch (error) {
    throw new UnusableGitError({
      code: "git_unavailable",
      summary: "Git can't run on this computer.",
      // The git that comes with macOS needs a package that big updates remove.
      action: platform === "darwin" ? 'Run "xcode-select --install" in Terminal.' : "Install it, then try again.",
      reason: errorMessage(error),
    });
  }
}
