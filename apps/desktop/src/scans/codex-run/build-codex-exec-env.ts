/*
 * Builds the CLI's environment from a copy of scanEnv, which itself stays unchanged. The listed
 * variables are deleted before the relay's token is set, because FORGEBAY_TOKEN is in that list
 * too: in the reverse order, a proxy run would lose its token.
 */
import type { ScanProxyOptions } from "@orvane/init-prep/scans/scan-runner";

/** These variables would send the project to another account or server than the client has chosen. */
const FOREIGN_VARIABLES = [
  "CODEX_API_KEY",
  "FORGEBAY_TOKEN",
  "OPENAI_API_KEY",
  "OPENAI_BASE_URL",
  "OPENAI_ORG_ID",
  "OPENAI_ORGANIZATION",
  "OPENAI_PROJECT",
];

export function buildCodexExecEnv({
  codexAuthHome,
  proxyOptions,
  scanEnv,
}: {
  codexAuthHome: string;
  proxyOptions: Pick<ScanProxyOptions, "relayToken"> | null;
  scanEnv: NodeJS.ProcessEnv;
}): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...scanEnv, CODEX_HOME: codexAuthHome };
  for (const name of FOREIGN_VARIABLES) delete env[name];
  if (proxyOptions) env.FORGEBAY_TOKEN = buildCodexProxyAuthorizationHeader(proxyOptions.relayToken);
  return env;
}

export function buildCodexProxyAuthorizationHeader(relayToken: string): string {
  // " pass " becomes "Bearer pass", while "bearer pass" stays as it is.
  const token = relayToken.trim();
  if (!token) throw new Error("Desktop setup proxy scans require relay auth.");
  return /^bearer\s/i.test(token) ? token : `Bearer ${token}`;
}
