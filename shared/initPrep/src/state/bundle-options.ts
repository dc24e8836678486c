import {
  normalizeDesktopInitBundleUntrackedExclusions,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";

/** What of a project goes into its bundle besides what git tracks. */
export interface BundleOptions {
  includeDatabaseDumps: boolean;
  includeUntrackedArchives: boolean;
  untrackedExclusions: UntrackedExclusions;
}

/** Everything travels that isn't left out. */
export function createBundleOptions({
  includeDatabaseDumps,
  includeUntrackedArchives,
  untrackedExclusions,
}: { [Option in keyof BundleOptions]?: unknown } = {}): BundleOptions {
  return {
    includeDatabaseDumps: includeDatabaseDumps !== false,
    includeUntrackedArchives: includeUntrackedArchives !== false,
    untrackedExclusions: normalizeDesktopInitBundleUntrackedExclusions(untrackedExclusions),
  };
}
