import {
  normalizeDesktopInitBundleUntrackedExclusions,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";

/** What goes into a project's bundle besides the files that git tracks. */
export interface BundleOptions {
  includeDatabaseDumps: boolean;
  includeUntrackedArchives: boolean;
  untrackedExclusions: UntrackedExclusions;
}

/** By default, everything travels. */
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
