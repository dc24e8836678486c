import type { AggregateRepoPayloadState } from "./aggregate-repo-payload-state.ts";
import type { KeepAuthor } from "./create-author-keeper.ts";
import type { LeftOutFiles } from "./find-left-out-files.ts";
import type { PayloadOwnership } from "./payload-ownership.ts";

/** One repository on its way into the bundle. */
export interface RepoPayload {
  /** As people know it. */
  name: string;
  repoRoot: string;
  /** Its folder in the bundle. */
  payloadRoot: string;
  /** Goes before its paths, which people see from the project's root. */
  displayPrefix: string;
  /** What of it has been taken already. */
  ownership: PayloadOwnership;
  leftOut: LeftOutFiles;
  keepAuthor: KeepAuthor;
  /** Hears of everything that the repository puts into the bundle. */
  totals: AggregateRepoPayloadState;
}
