import { tmpdir } from "node:os";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { runGit } from "./run-command.ts";

interface UnusableGit {
  code: "git_unavailable" | "repo_unreadable";
  summary: string;
  /** What the person can do. */
  action: string;
  /** What git says. */
  reason: string;
}

/** Git can't say what a folder holds. The message has all of it for people; pages may show the parts. */
export class UnusableGitError extends Error {
  override readonly name = "UnusableGitError";
  readonly details: UnusableGit;

  constructor(details: UnusableGit) {
    super(`${details.summary} ${details.action} ${details.reason}`);
    this.details = details;
  }
}

/** Tells a computer without a working git from a repository that git refuses. */
export async function assertGitRuns(platform: NodeJS.Platform = process.platform): Promise<void> {
  try {
    await runGit(tmpdir(), ["--version"]);
  } catch (error) {
    throw new UnusableGitError({
      code: "git_unavailable",
      summary: "Git can't run on this computer.",
      // The git that comes with macOS only stands for a package, which big updates take away.
      action: platform === "darwin" ? 'Run "xcode-select --install" in Terminal.' : "Install it, then try again.",
      reason: errorMessage(error),
    });
  }
}
