/*
 * Turns helper errors and overdue cycles into exceptions for the crash reporter, with a
 * diagnostics text attached. Both kinds go through captureWithDiagnostics, which waits for the
 * diagnostics before it captures. Failures on the way are logged or written into the attachment,
 * so they don't reach the updater.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { CaptureContext, CrashReporter } from "../../foundation/crash-reporter.ts";
import { redactUrls } from "../../foundation/redact-urls.ts";
import type { DesktopUpdaterState } from "../desktop-updater.ts";
import { LOG_TAG } from "../log-tag.ts";
import { collectDesktopUpdaterDiagnostics } from "./collect-desktop-updater-diagnostics.ts";
import type { OverdueCycle } from "./create-update-cycle-watch.ts";

export interface UpdaterReportsDeps {
  appBundlePath: string;
  captureException?: CrashReporter["captureException"] | undefined;
  installedVersion: string;
}

/** Reports failed updates together with the facts of this computer that explain them. */
export function createUpdaterReports({ appBundlePath, captureException, installedVersion }: UpdaterReportsDeps) {
  // The collection that is running now, or null.
  let diagnostics: Promise<string> | null = null;
  return { reportHelperError, reportOverdueCycle };

  /** Reports the failure that the helper's message describes. */
  function reportHelperError(message: JsonRecord): void {
    const stage = typeof message.stage === "string" ? message.stage : "unknown";
    const updateVersion = typeof message.updateVersion === "string" ? message.updateVersion : null;
    const downloadedUpdate = message.downloadedUpdate === true;
    // Ordered from the failure that stopped the update cycle down to its root cause.
    const errors = Array.isArray(message.errors) ? redactUrls(message.errors) : [];
    const [top] = errors;
    // With one error, root and top are the same entry; with none, both are undefined and the code
    // is "unknown".
    const root = errors.at(-1);
    const rootCode = formatHelperErrorCode(root);
    console.warn(LOG_TAG, "desktop updater error", { downloadedUpdate, errors, stage, updateVersion });

    // Added from two errors up, as in "No download (Network:-1009: Offline)"; a single error would
    // be named twice.
    const cause = errors.length > 1 ? ` (${rootCode}: ${readRecord(root).description})` : "";
    const description = readRecord(top).description ?? "unknown error";
    const failure = new Error(`Desktop updater ${stage} failed: ${description}${cause}`);
    // Not awaited, so the helper's next lines are handled while the diagnostics are collected. The
    // fingerprint has both the top and the root code, which keeps the same failure with different
    // causes apart.
    captureWithDiagnostics(failure, {
      fingerprint: ["desktop-updater", stage, formatHelperErrorCode(top), rootCode],
      tags: {
        desktop_sentry_source: "desktop_updater",
        desktop_updater_stage: stage,
        desktop_updater_downloaded: String(downloadedUpdate),
        desktop_updater_error: rootCode,
      },
      extra: { errors, installedVersion, updateVersion },
    }).catch((error) => warn("desktop updater error report failed", error));
  }

  /** Never rejects: a failed report must not stop the updates. */
  async function reportOverdueCycle(
    { overdueForMs, rule }: OverdueCycle,
    { phase, updateVersion }: DesktopUpdaterState,
  ): Promise<void> {
    console.warn(LOG_TAG, "desktop updater cycle overdue", { overdueForMs, phase, rule, updateVersion });
    // Awaited, because the caller ends the helper afterwards and the process list should still
    // show it.
    await captureWithDiagnostics(new Error(`Desktop updater cycle overdue: ${rule}`), {
      fingerprint: ["desktop-updater", "cycle-overdue", rule],
      tags: {
        desktop_sentry_source: "desktop_updater",
        desktop_updater_stage: "cycle-overdue",
        desktop_updater_phase: phase,
        desktop_updater_rule: rule,
      },
      extra: { installedVersion, overdueForMs, updateVersion },
    }).catch((error) => warn("desktop updater overdue report failed", error));
  }

  async function captureWithDiagnostics(error: Error, context: CaptureContext): Promise<void> {
    // Without a reporter nothing is collected, and the warning on the console is all that remains.
    if (!captureException) return;
    // Reports that come at the same time share the diagnostics.
    diagnostics ??= collectDiagnostics();
    const data = await diagnostics;
    const attachment = { filename: "desktop-updater-diagnostics.txt", contentType: "text/plain", data };
    captureException(error, context, { attachments: [attachment] });
  }

  async function collectDiagnostics(): Promise<string> {
    try {
      return redactUrls(await collectDesktopUpdaterDiagnostics({ bundlePath: appBundlePath }));
    } catch (error) {
      // Resolves with this text instead of rejecting, so the exception is still captured.
      return `Diagnostics collection failed: ${errorMessage(error)}`;
    } finally {
      // Makes the next report collect fresh facts. The await above lets captureWithDiagnostics
      // store the promise before this runs; otherwise the old result would stay for good.
      diagnostics = null;
    }
  }
}

/**
 * Joins domain and code, as in "Update:2001".
 */
function formatHelperErrorCode(entry: unknown): string {
  if (entry === undefined) return "unknown";
  const { code, domain } = readRecord(entry);
  return `${domain}:${code}`;
}

function warn(text: string, error: unknown): void {
  console.warn(LOG_TAG, text, { error: errorMessage(error) });
}
