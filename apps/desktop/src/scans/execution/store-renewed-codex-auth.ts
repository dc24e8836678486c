import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { ScanExecution } from "@orvane/init-prep/scans/scan-runner";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { LOG_TAG } from "../log-tag.ts";
import { isRenewedCodexAuthJson } from "./is-renewed-codex-auth-json.ts";

/**
 * Gives the service the person's sign-in to Codex where scans have renewed it: OpenAI no longer takes the one that their
 * machines and other computers would get. Never fails; the next scans try again.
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
    // The person may have signed out meanwhile, or somebody else in.
    const { authJson } = await controlPlaneClient.fetchCodexAuthCache();
    if (isRenewedCodexAuthJson(present, authJson ?? "")) await controlPlaneClient.storeCodexAuthCache(present);
  } catch (error) {
    console.warn(LOG_TAG, "renewed Codex sign-in not stored", { error: errorMessage(error) });
  }
}
