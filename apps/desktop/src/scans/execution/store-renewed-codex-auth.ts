import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { ScanExecution } from "@orvane/init-prep/scans/scan-runner";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { LOG_TAG } from "../log-tag.ts";
import { isRenewedCodexAuthJson } from "./is-renewed-codex-auth-json.ts";

/**
 * Stores the user's sign-in to Codex in the service if scans have renewed it. Otherwise the user's machines and
 * other computers would get the old one, which OpenAI rejects. Never fails; the next scans try again.
 */
export async function storeRenewedCodexAuth({
  codexAuthHome,
  controlPlaneClient,
  executionPath,
}: Partial<ScanExecution> & {
  controlPlaneClient: Pick<DesktopControlPlaneClient, "fetchCodexAuthCache" | "storeCodexAuthCache">;
}): Promise<void> {
  if (!codexAuthHome || executionPath !== "direct") return;
  try {
    const present = await readFile(join(codexAuthHome, "auth.json"), "utf8");
    // Stores nothing if the user has signed out meanwhile, or signed in with another account.
    const { authJson } = await controlPlaneClient.fetchCodexAuthCache();
    if (isRenewedCodexAuthJson(present, authJson ?? "")) await controlPlaneClient.storeCodexAuthCache(present);
  } catch (error) {
    console.warn(LOG_TAG, "renewed Codex sign-in not stored", { error: errorMessage(error) });
  }
}
