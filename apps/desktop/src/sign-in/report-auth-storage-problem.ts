/*
 * Handles trouble with the stored sign-in: logs it, sends a crash report and, if the keychain is
 * unavailable, offers a restart. The returned handler keeps the set of reasons already seen, so
 * create it once and share it; a second handler would report everything again.
 */
import { describeError, errorMessage } from "@orvane/forgebay-core/describe-error";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import type { PlatformDialog } from "../platform/dialog.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { DesktopAuthStorageProblemReason } from "./encrypted-token-file.ts";

export interface AuthStorageProblemDeps {
  crashReports: Pick<CrashReporter, "captureException">;
  dialog: Pick<PlatformDialog, "showMessageBox">;
  getMainWindow(): PlatformWindow | null;
  requestAppRestart(request: { source: string }): boolean;
}

/** Reports each kind of trouble with the stored sign-in once: until a restart every read and write meets it again. */
export function createAuthStorageProblemReport({
  crashReports,
  dialog,
  getMainWindow,
  requestAppRestart,
}: AuthStorageProblemDeps) {
  // If "keychain_unavailable" comes twice and "unreadable" once, that makes two reports and one
  // dialog.
  const reported = new Set<DesktopAuthStorageProblemReason>();
  return function handleAuthStorageProblem(reason: DesktopAuthStorageProblemReason, error: unknown): void {
    if (reported.has(reason)) return;
    // Noted before the dialog opens, so problems that arrive while it is open don't open another.
    reported.add(reason);
    console.error("[desktop-auth] storage problem", { reason, error: describeError(error) });
    // A new error, because its name is set per reason, such as "desktop_auth_storage_unreadable".
    const report = new Error(errorMessage(error));
    report.name = `desktop_auth_storage_${reason}`;
    crashReports.captureException(report, {
      tags: { desktop_auth_storage_problem: reason, desktop_sentry_source: "desktop_auth_storage" },
    });
    if (reason === "keychain_unavailable") {
      // Not awaited, since the handler returns nothing to its caller. Without this catch, a
      // failing dialog would be an unhandled rejection.
      offerRestart().catch((failure: unknown) =>
        console.error("[desktop-auth] keychain dialog failed", { error: errorMessage(failure) }),
      );
    }
  };

  async function offerRestart(): Promise<void> {
    // The ids are positions in `buttons`: Restart is the default, and dismissing the dialog counts
    // as Later.
    const options = {
      type: "warning" as const,
      message: "Orvane needs access to your keychain",
      detail:
        "Your sign-in is saved in your login keychain, and macOS did not allow Orvane to open it. Restart Orvane, and allow access when macOS asks.",
      buttons: ["Restart", "Later"],
      defaultId: 0,
      cancelId: 1,
    };
    // Without a main window the dialog opens on its own.
    const window = getMainWindow();
    const { response } = await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
    if (response === 0) requestAppRestart({ source: "keychain-unavailable" });
  }
}
