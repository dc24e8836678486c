/*
 * Prepares a separate Codex home for scans that go through the relay: a private folder whose
 * `config.toml` makes the relay the model provider. Its path doesn't depend on the project, so
 * projects share the folder, and each call rewrites the config for its own project. The token
 * isn't written there: the config only names the environment variable that must hold it when Codex
 * starts.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder, writePrivateFile } from "@orvane/forgebay-core/private-file";
import type { ScanProxyOptions } from "@orvane/init-prep/scans/scan-runner";
import { type ManagedCodexPlace, resolveManagedCodexRootDir } from "../../managed-codex/managed-codex-paths.ts";

/** Sets up the `CODEX_HOME` of scans that go through the relay, and returns its path. */
export async function prepareDesktopLocalScanProxyCodexHome({
  proxyOptions,
  repoRoot,
  ...place
}: ManagedCodexPlace & { proxyOptions: ScanProxyOptions; repoRoot: string }): Promise<string> {
  const codexHome = await ensurePrivateFolder(resolveDesktopLocalScanProxyCodexHome(place));
  // These scans identify themselves with the relay's token, so no sign-in may stay in this home.
  // With `force`, a missing file is no error.
  await rm(join(codexHome, "auth.json"), { force: true });
  const config = buildCodexProxyConfig({ relayBaseUrl: proxyOptions.relayBaseUrl, projectPath: repoRoot });
  await writePrivateFile(join(codexHome, "config.toml"), config);
  return codexHome;
}

export function resolveDesktopLocalScanProxyCodexHome(place: ManagedCodexPlace): string {
  return join(resolveManagedCodexRootDir(place), "proxy");
}

export function buildCodexProxyConfig({
  projectPath,
  relayBaseUrl,
}: {
  projectPath: string;
  relayBaseUrl: string;
}): string {
  // Without trailing slashes, adding `/v1` gives exactly one slash: `host//` becomes `host`, then
  // `host/v1`. Input of only spaces or slashes ends up empty and is rejected.
  const baseUrl = relayBaseUrl.trim().replace(/\/+$/, "");
  if (!baseUrl) throw new Error("Relay base URL is required for Codex proxy mode.");
  // A JSON string is also a TOML string.
  return `model_provider = "forgebay-proxy"

[model_providers."forgebay-proxy"]
name = "Forgebay Proxy"
base_url = ${JSON.stringify(`${baseUrl}/v1`)}
wire_api = "responses"
env_http_headers = { Authorization = "FORGEBAY_TOKEN" }

# The agent's commands don't need the token, and their output is stored.
[shell_environment_policy]
exclude = ["FORGEBAY_TOKEN"]

# In a trusted project, Codex starts programs that the project's settings name, outside the sandbox.
[projects.${JSON.stringify(projectPath)}]
trust_level = "untrusted"
`;
}
