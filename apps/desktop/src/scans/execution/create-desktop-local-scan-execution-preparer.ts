import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { writePrivateFile } from "@orvane/forgebay-core/private-file";
import { resolveRemoteRelayBaseUrl } from "@orvane/forgebay-core/relay-endpoints";
import type { ScanExecution } from "@orvane/init-prep/scans/scan-runner";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { explainScanFailure } from "../explain-scan-failure.ts";
import { isRenewedCodexAuthJson } from "./is-renewed-codex-auth-json.ts";

export interface ScanExecutionPreparerDeps {
  /** Returns the `CODEX_HOME` of the account's own sign-in. */
  codexAuthHomeProvider(accountScope: ForgebayAccountScope | null): string;
  controlPlaneClient: Pick<DesktopControlPlaneClient, "fetchCodexAuthCache" | "fetchInitRelayTokenForLocalCodexProxy">;
}

/**
 * Finds out, for each batch of scans, how they reach a model: with the person's own sign-in to Codex where the service
 * keeps one, else through the service's relay.
 */
export function createDesktopLocalScanExecutionPreparer({
  codexAuthHomeProvider,
  controlPlaneClient,
}: ScanExecutionPreparerDeps) {
  return async function prepareScanExecution({
    accountScope,
  }: {
    accountScope: ForgebayAccountScope | null;
  }): Promise<ScanExecution> {
    const codexAuthHome = codexAuthHomeProvider(accountScope);
    const authPath = join(codexAuthHome, "auth.json");
    try {
      const authJson = (await controlPlaneClient.fetchCodexAuthCache()).authJson?.trim();
      if (authJson) {
        const present = await readFile(authPath, "utf8").catch(() => "");
        if (!isRenewedCodexAuthJson(present, authJson)) await writePrivateFile(authPath, `${authJson}\n`);
        return { codexAuthHome, executionPath: "direct", proxyOptions: null };
      }
      // The person has signed out, perhaps on another computer.
      await rm(authPath, { force: true });
      const relayToken = await controlPlaneClient.fetchInitRelayTokenForLocalCodexProxy();
      const relayBaseUrl = resolveRemoteRelayBaseUrl(null);
      return { codexAuthHome, executionPath: "proxy", proxyOptions: { relayBaseUrl, relayToken } };
    } catch (error) {
      throw explainScanFailure(error);
    }
  };
}
