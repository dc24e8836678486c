import type {
  DesktopInitScanCategory,
  DesktopInitScanFocus,
  DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { LocalPrepScanRow } from "@orvane/init-prep/state/local-prep-state";
import { client } from "../client.ts";

export interface ProjectRequests {
  repo: RepoIdentity;
  /** The project as the page shows it. */
  readSnapshot(): DesktopLocalPrepSnapshot;
  /** Asks the client, and shows what became of the project or why the client refused. */
  ask(request: () => Promise<AnyLocalPrepSnapshot>): Promise<void>;
}

export type ScanActions = ReturnType<typeof createScanActions>;

/** What people can do about a project's scans. */
export function createScanActions({ ask, readSnapshot, repo }: ProjectRequests) {
  const desktopInit = client.desktopInit!;
  const stopping = new Set<DesktopInitScanCategory>();
  /** Scans being retried while others run. */
  const retrying = new Set<DesktopInitScanCategory>();
  /** The last request in the queue. Each waits for the one before, as the client refuses simultaneous requests. */
  let last: Promise<unknown> = Promise.resolve();
  let waiting = 0;
  let chosenFocus: DesktopInitScanFocus | null = null;
  const describeProject = () => ({ repo, selectedAgents: readSnapshot().selectedAgents });
  const describeScans = () => ({ ...describeProject(), scanFocus: readFocus() });
  const readRows = () => Object.values(readSnapshot().scanState);
  const readSections = () => readSnapshot().setupReviewState?.sections ?? [];
  return {
    /** True from the request to stop the scan until the client has stopped it. */
    isStopping: (category: DesktopInitScanCategory) => stopping.has(category),
    /** True while requests wait for the client, but not once scans run. */
    isWaiting: () => waiting > 0 && readSnapshot().phase !== "local_scan_running",

    readFocus,
    chooseFocus(focus: DesktopInitScanFocus): void {
      chosenFocus = focus;
    },
    /** Runs the scans that haven't run yet. */
    scanAll: () => scan(readRows().filter(({ status }) => status === "queued")),
    scan: (category: DesktopInitScanCategory) => scan([{ category }]),
    leaveOut: (category: DesktopInitScanCategory) =>
      askInTurn(() => desktopInit.skipLocalPrepScans({ ...describeScans(), scanCategories: [category] })),
    /** Skips the scans that haven't run yet. */
    goOn: () => askInTurn(() => desktopInit.skipLocalPrepScans(describeScans())),

    async stop(category: DesktopInitScanCategory): Promise<void> {
      stopping.add(category);
      await ask(() =>
        desktopInit.stopLocalPrepScan({ repo, scanCategory: category }).finally(() => stopping.delete(category)),
      );
    },
    repeatFailed: () => repeat(readRows().filter(hasFailed)),
    tryAgain: (category: DesktopInitScanCategory) => repeat([readSnapshot().scanState[category]]),
    rescanSection: (section: DesktopInitSetupReviewSection, feedback: string) =>
      rescan(
        "section",
        readSections().filter((other) => other.section === section),
        feedback,
      ),
    /** Repeats all scans but those that the person has left out. */
    rescanAll(feedback: string): Promise<void> {
      const { scanState } = readSnapshot();
      return rescan(
        "global",
        readSections().filter(({ scanCategory }) => !scanState[scanCategory].skippedAt),
        feedback,
      );
    },
  };

  function askInTurn(request: () => Promise<AnyLocalPrepSnapshot>): Promise<void> {
    waiting++;
    const turn = last.then(request).finally(() => waiting--);
    last = turn.catch(() => {});
    return ask(() => turn);
  }

  /** The person's choice counts only until the first scan has begun, as all scans look in the same places. */
  function readFocus(): DesktopInitScanFocus {
    const hasBegun = readRows().some(({ status }) => status !== "queued");
    return (!hasBegun && chosenFocus) || readSnapshot().scanFocus;
  }

  function scan(rows: { category: DesktopInitScanCategory }[]): Promise<void> {
    const scanCategories = rows.map(({ category }) => category);
    return askInTurn(() => desktopInit.runLocalPrepScans({ ...describeScans(), scanCategories }));
  }

  /** Sections can share a scan: it may have failed for one, and succeeded since for another. */
  function hasFailed({ category, status }: LocalPrepScanRow): boolean {
    return status === "failed" || findFailedSections([category]).length > 0;
  }

  function findFailedSections(categories: readonly DesktopInitScanCategory[]) {
    return readSections().filter(
      ({ scanCategory, status }) => status === "failed" && categories.includes(scanCategory),
    );
  }

  function repeat(rows: LocalPrepScanRow[]): Promise<void> {
    const scanCategories = rows.map(({ category }) => category);
    if (!rows.every(isInterrupted)) {
      return rescan("section", findFailedSections(scanCategories), "The last scan failed. Run it again.");
    }
    const retry = () => desktopInit.retryFailedSetupScans({ ...describeProject(), retryRequest: { scanCategories } });
    if (readSnapshot().phase !== "local_scan_running") return askInTurn(retry);
    // Ignores the second click of a double click.
    if (scanCategories.some((category) => retrying.has(category))) return Promise.resolve();
    for (const category of scanCategories) retrying.add(category);
    return ask(() =>
      retry().finally(() => {
        for (const category of scanCategories) retrying.delete(category);
      }),
    );
  }

  function rescan(
    scope: "global" | "section",
    targets: { scanCategory: DesktopInitScanCategory; section: DesktopInitSetupReviewSection }[],
    feedback: string,
  ): Promise<void> {
    const sections = targets.map(({ section }) => section);
    const scanCategories = [...new Set(targets.map(({ scanCategory }) => scanCategory))];
    const rescanRequest = { scope, sections, scanCategories, feedback };
    return askInTurn(() => desktopInit.rescanSetupReview({ ...describeProject(), rescanRequest }));
  }
}

/** Whether the scan was stopped or cut off. The client can repeat such a scan as it was, also while others run. */
export function isInterrupted({ error }: LocalPrepScanRow): boolean {
  return /^desktop_local_codex_scan_(stopped|transport_interrupted)$/.test(error?.code ?? "");
}
