import type { AggregateRepoPayloadState } from "./aggregate-repo-payload-state.ts";
import type { KeepAuthor } from "./create-author-keeper.ts";
import type { LeftOutFiles } from "./find-left-out-files.ts";
import type { PayloadOwnership } from "./payload-ownership.ts";

/** One repository on its way into the bundle. */
export interface RepoPayload {
  /** The repository's name, as people know it. */
  name: string;
  repoRoot: string;
  /** Its folder in the bundle. */
  payloadRoot: string;
  /** Prefix for paths that people see: these begin at the project's root, not at the repository's. */
  displayPrefix: string;
  /** The repository's files that a payload has taken, so that no later one takes them again. */
  ownership: PayloadOwnership;
  leftOut: LeftOutFiles;
  keepAuthor: KeepAuthor;
  /** Counts everything that the repository puts into the bundle. */
  totals: AggregateRepoPayloadState;
}
