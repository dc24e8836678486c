/*
 * Turns the JSON file of a scan into a typed output, or builds an output with empty lists where no
 * findings are to be read. One table, keyed by category, names the lists that a category must have
 * and the reader of each. Reading checks the head first, then that each list is an array, and only
 * then looks at the entries. Some readers drop entries they can't use, while others throw and so
 * reject the whole output. The result is rebuilt from the head and the table's lists, so other
 * top-level fields of the file are left behind.
 */
import { readFile } from "node:fs/promises";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { isRecord, isText, type JsonRecord } from "@orvane/forgebay-core/read-value";
import { withoutManagedConfigs } from "./is-managed-config-path.ts";
import { isAppEntrypoint, isBackgroundService, isDatabaseCopyCandidate } from "./scan-entry-shapes.ts";
import type { ScanOutput, ScanOutputHead, SetupFileEntry } from "./setup-plan.ts";

/** Reads what a scan found, and fails where later steps couldn't use it. */
export async function readScanOutput<Category extends DesktopInitScanCategory>(
  category: Category,
  outputPath: string,
): Promise<ScanOutput<Category>> {
  const document: unknown = JSON.parse(await readFile(outputPath, "utf8"));
  if (!isRecord(document) || typeof document.schemaVersion !== "number") {
    throw new Error(`Invalid ${category} scan output.`);
  }
  const { schemaVersion, scanFullyCompleted } = document;
  if (typeof scanFullyCompleted !== "boolean") throw new Error(`Invalid ${category} scan completion flag.`);
  // The readers are wrapped in closures so that they run only after every list is known to be an
  // array. A missing second list is therefore reported before a bad entry in the first.
  const lists = listsOf(category).map(([name, { label, read }]) => {
    const entries = document[name];
    if (!Array.isArray(entries)) throw new Error(`Invalid ${label}: expected an array.`);
    return { name, read: () => read(entries) };
  });
  return toOutput(
    { schemaVersion, scanFullyCompleted },
    lists.map(({ name, read }) => [name, read()]),
  );
}

/** Stands for a scan that hasn't come to an end. */
export function createEmptyScanOutput<Category extends DesktopInitScanCategory>(
  category: Category,
): ScanOutput<Category> {
  return createOutputWithoutFindings(category, false);
}

/** Stands for a scan that the person left out. */
export function createSkippedDesktopLocalCodexScanOutput<Category extends DesktopInitScanCategory>(
  category: Category,
): ScanOutput<Category> {
  // The flag matters later: `isDesktopSetupReviewApproved` lets an empty databases section pass
  // without approval only if its scan counts as completed.
  return createOutputWithoutFindings(category, true);
}

function createOutputWithoutFindings<Category extends DesktopInitScanCategory>(
  category: Category,
  scanFullyCompleted: boolean,
): ScanOutput<Category> {
  return toOutput(
    { schemaVersion: 2, scanFullyCompleted },
    listsOf(category).map(([name]) => [name, []]),
  );
}

function toOutput<Category extends DesktopInitScanCategory>(
  head: ScanOutputHead,
  lists: [name: string, entries: unknown[]][],
) {
  // `Object.fromEntries` loses the link between a list's name and its entries, hence the cast. The
  // types hold only because both callers take the names from `LISTS`.
  return { ...head, ...Object.fromEntries(lists) } as unknown as ScanOutput<Category>;
}

interface ListReader<Entries> {
  label: string;
  read(entries: unknown[]): Entries;
}

/**
 * Requires a reader for each list of each category, so a list added to `ScanOutputs` without one
 * no longer compiles. The head's fields are excluded because `readScanOutput` checks them itself.
 */
type ListReaders = {
  [Category in DesktopInitScanCategory]: {
    [Name in Exclude<keyof ScanOutput<Category>, keyof ScanOutputHead>]: ListReader<ScanOutput<Category>[Name]>;
  };
};

const LISTS: ListReaders = {
  env_and_secrets: {
    envFiles: { label: "env files", read: (entries) => entries.filter(hasText("path")) },
    secretFiles: { label: "secret files", read: readFiles },
  },
  external_config: {
    externalDependencies: { label: "external dependencies", read: (entries) => entries.filter(hasText("name")) },
    externalConfigs: { label: "external configs", read: readExternalConfigs },
  },
  extra_artifacts: {
    extraArtifacts: { label: "extra artifacts", read: readFiles },
  },
  databases: {
    databaseCandidates: { label: "database candidates", read: readDatabaseCandidates },
  },
  services: {
    appEntrypoints: { label: "app entrypoints", read: readAppEntrypoints },
    backgroundServices: { label: "background services", read: readBackgroundServices },
  },
};

function listsOf(category: DesktopInitScanCategory): [name: string, reader: ListReader<unknown[]>][] {
  // An own-property check also rejects inherited names: `LISTS["toString"]` would otherwise find a
  // function.
  if (!Object.hasOwn(LISTS, category)) throw new Error(`Unknown desktop setup scan category: ${category}`);
  return Object.entries(LISTS[category]);
}

function hasText<Name extends string>(name: Name) {
  return (entry: unknown): entry is JsonRecord & Record<Name, string> => isRecord(entry) && isText(entry[name]);
}

/**
 * Drops entries without a path and keeps the other fields of the rest. A description that isn't
 * text becomes empty: `{ path: "a", description: null }` turns into `{ path: "a", description: ""
 * }`.
 */
function readFiles(entries: unknown[]): SetupFileEntry[] {
  return entries.filter(hasText("path")).map((entry) => ({
    ...entry,
    description: isText(entry.description) ? entry.description : "",
  }));
}

/**
 * Stricter than `readFiles` alone: one entry without a path fails the list instead of being
 * dropped. The managed configs are taken out after that check.
 */
function readExternalConfigs(entries: unknown[]) {
  if (!entries.every(hasText("path"))) throw new Error("Invalid external config scan output.");
  return withoutManagedConfigs(readFiles(entries));
}

/**
 * Ids are compared exactly, so "app" and " app" count as two. Evidence is treated more mildly than
 * the rest: items that aren't text are dropped, and the candidate stays.
 */
function readDatabaseCandidates(entries: unknown[]) {
  const failure = "Invalid database candidate scan output";
  if (!entries.every(isDatabaseCopyCandidate)) throw new Error(`${failure}.`);
  if (hasRepeats(entries.map(({ id }) => id))) throw new Error(`${failure}: ids must be unique.`);
  return entries.map((candidate) => ({ ...candidate, evidence: candidate.evidence.filter(isText) }));
}

function readAppEntrypoints(entries: unknown[]) {
  if (!entries.every(isAppEntrypoint)) throw new Error("Invalid app entrypoint scan output.");
  return entries;
}

function readBackgroundServices(entries: unknown[]) {
  // The shape check must come first, as `hasRepeats` needs each entry to have a name;
  // destructuring a null entry would throw a TypeError instead of this message.
  if (!entries.every(isBackgroundService) || hasRepeats(entries.map(({ name }) => name))) {
    throw new Error("Invalid background service scan output.");
  }
  return entries;
}

function hasRepeats(names: readonly string[]): boolean {
  // A set keeps each name once: ["web", "web"] gives size 1, which is less than 2.
  return new Set(names).size < names.length;
}
