import type { DesktopInitScanCategory, DesktopInitSetupReviewSection } from "@orvane/forgebay-core/init-contract/scans";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { localSetup, type SetupSnapshot } from "./local-setup.ts";
import { isInterruption } from "./scan-list.ts";

export interface ProjectRequests {
  repo: RepoIdentity;
  /** The project as the page shows it. */
  readSnapshot(): SetupSnapshot;
  /** Asks the client, and shows what became of the project or why the client refused. */
  ask(request: () => Promise<SetupSnapshot>): Promise<void>;
}

export type ScanActions = ReturnType<typeof createScanActions>;

/** What people can do about a project's scans. */
export function createScanActions({ ask, readSnapshot, repo }: ProjectRequests) {
  const stopping = new Set<DesktopInitScanCategory>();
  const describeProject = () => ({ repo, selectedAgents: readSnapshot().selectedAgents });
  const readRows = () => Object.values(readSnapshot().scanState);
  const readSections = () => readSnapshot().setupReviewState?.sections ?? [];
  return {
    /** Until the client has stopped it. */
    isStopping: (category: DesktopInitScanCategory) => stopping.has(category),

    /** Runs those that wait. */
    scanAll: (looksBeyondProject: boolean) =>
      scan(
        readRows().filter(({ status }) => status === "queued"),
        looksBeyondProject ? "project_with_local_config" : "project_only",
      ),
    scan: (category: DesktopInitScanCategory) => scan([{ category }]),
    leaveOut: (category: DesktopInitScanCategory) =>
      ask(() => localSetup.leaveOut({ ...describeProject(), scanCategories: [category] })),
    /** Leaves out what hasn't run yet. */
    goOn: () => ask(() => localSetup.leaveOut(describeProject())),

    async stop(category: DesktopInitScanCategory): Promise<void> {
      stopping.add(category);
      await ask(() => localSetup.stop({ repo, scanCategory: category }).finally(() => stopping.delete(category)));
    },
    repeatInterrupted: () => retry(readRows().filter(({ error }) => isInterruption(error))),
    tryAgain(category: DesktopInitScanCategory): Promise<void> {
      if (isInterruption(readSnapshot().scanState[category].error)) return retry([{ category }]);
      const sections = readSections().filter(({ scanCategory }) => scanCategory === category);
      return rescan("section", sections, "The last scan failed. Run it again.");
    },
    rescanSection: (section: DesktopInitSetupReviewSection, feedback: string) =>
      rescan(
        "section",
        readSections().filter((other) => other.section === section),
        feedback,
      ),
    rescanAll: (feedback: string) => rescan("global", readSections(), feedback),
  };

  function scan(rows: { category: DesktopInitScanCategory }[], scanFocus = readSnapshot().scanFocus): Promise<void> {
    const scanCategories = rows.map(({ category }) => category);
    return ask(() => localSetup.scan({ ...describeProject(), scanCategories, scanFocus }));
  }

  function retry(rows: { category: DesktopInitScanCategory }[]): Promise<void> {
    const scanCategories = rows.map(({ category }) => category);
    return ask(() => localSetup.retry({ ...describeProject(), retryRequest: { scanCategories } }));
  }

  function rescan(
    scope: "global" | "section",
    targets: { scanCategory: DesktopInitScanCategory; section: DesktopInitSetupReviewSection }[],
    feedback: string,
  ): Promise<void> {
    const sections = targets.map(({ section }) => section);
    const scanCategories = [...new Set(targets.map(({ scanCategory }) => scanCategory))];
    const rescanRequest = { scope, sections, scanCategories, feedback };
    return ask(() => localSetup.rescan({ ...describeProject(), rescanRequest }));
  }
}
