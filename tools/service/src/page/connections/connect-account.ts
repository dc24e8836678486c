import type { BackendLink } from "../backend-link.ts";
import { clientMethod } from "../client-objects.ts";

/** What a person reads for a code of the client or of the service. */
const FAILURES: Record<string, string> = {
  access_denied: "The sign-in was refused.",
  authorization_url_rejected: "The sign-in page could not be verified.",
  browser_open_failed: "Your browser could not be opened.",
  callback_timeout: "The sign-in took too long.",
  client_registration_unsupported: "This server only lets in apps that its operator has entered.",
  provider_denied: "The sign-in was refused.",
  provider_unreachable: "The provider can’t be reached.",
  superseded: "A newer sign-in replaced this one.",
};

export type OutsideAccount = keyof typeof ACCOUNTS;

const ACCOUNTS = {
  aws: { method: "AwsIdentityCenterPkce", start: "awsIdentityCenterPkce:startForViewer" },
  googleCloud: { method: "GoogleCloudPkce", start: "googleCloud:startForViewer" },
};

/** Has the service begin a sign-in and the client finish it. The service alone sees what comes of it. */
export async function connectAccount(
  account: OutsideAccount,
  details: { region?: string },
  { call }: Pick<BackendLink, "call">,
  signal: AbortSignal,
): Promise<void> {
  const { method, start } = ACCOUNTS[account];
  const { flowId, redirectUri } = await ask<{ flowId: string; redirectUri: string }>(`prepare${method}`, details);
  const cancel = () => void ask(`cancel${method}`, { flowId }).catch(console.warn);
  signal.addEventListener("abort", cancel);
  if (signal.aborted) return cancel();
  const attempt = await call<{ attemptId: string; authorizationUrl: string }>(start, { ...details, redirectUri });
  const { failureCode } = await ask<{ failureCode?: string }>(`authorize${method}`, { ...attempt, flowId });
  if (failureCode) throw new Error(explain(failureCode));
}

/** Has the client sign an agent in to an MCP server. */
export async function connectMcpServer(
  server: { agent: string; connectionId: string },
  signal: AbortSignal,
): Promise<void> {
  const cancel = async () => clientMethod("desktopShell.cancelMcpOauth")!(server);
  signal.addEventListener("abort", () => void cancel().catch(console.warn));
  await ask("authorizeMcpOauth", server);
}

async function ask<Value>(method: string, request: object): Promise<Value> {
  const outcome = await clientMethod(`desktopShell.${method}`)!(request);
  const { errorCode, ok, value } = outcome as { ok: boolean; value: Value; errorCode: string };
  if (!ok) throw new Error(explain(errorCode));
  return value;
}

function explain(code: string): string {
  return `${FAILURES[code] ?? "The sign-in did not finish."} Try again.`;
}
