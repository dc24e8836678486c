import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformDialog } from "../platform/dialog.ts";

export interface StartFailureDeps {
  app: Pick<PlatformApp, "getVersion" | "whenReady">;
  dialog: Pick<PlatformDialog, "showErrorBox">;
  error: unknown;
  /** The result of the search for an update that could help. */
  updaterOutcome?: string;
}

/** Tells the user of an installed client that it could not start, and why. */
export async function showStartFailure({ app, dialog, error, updaterOutcome }: StartFailureDeps): Promise<void> {
  // Before the app is ready, Linux shows no box and only writes to a terminal that nobody sees.
  await app.whenReady();
  const message = [
    "Orvane couldn't finish starting.",
    "",
    `Version: ${app.getVersion() || "unknown"}`,
    `Startup error: ${errorMessage(error)}`,
    ...(updaterOutcome ? ["", describeOutcome(updaterOutcome)] : []),
    "",
    "Reinstall the latest desktop build and try again.",
  ];
  dialog.showErrorBox("Orvane couldn't start", message.join("\n"));
}

function describeOutcome(outcome: string): string {
  if (outcome === "no-update") return "No newer desktop update was available to recover automatically.";
  if (outcome === "timeout") return "Orvane timed out while checking for a recovery update.";
  return `Orvane could not recover automatically: ${outcome}`;
}
