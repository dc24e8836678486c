/*
 * Runs one sign-in through the desktop client and throws a readable error if it fails. For an
 * outside account, the client prepares a flow, the service starts an attempt with that flow's
 * redirect address, and the client then authorizes the attempt. An MCP server takes a single call
 * to the client. An abort signal ends either kind by a separate cancel call.
 */
import type { Thread } from "../../model/model.ts";
import type { BackendLink } from "../backend-link.ts";
import { client, type DesktopPageObjects } from "../client.ts";

/** Texts for the failure codes of the client and the service. */
const FAILURES: Record<string, string> = {
  access_denied: "The sign-in was refused.",
  authorization_url_rejected: "The sign-in page could not be verified.",
  browser_open_failed: "Your browser could not be opened.",
  callback_timeout: "The sign-in took too long.",
  client_registration_unsupported: "This server only lets in apps that its operator has registered.",
  provider_denied: "The sign-in was refused.",
  provider_unreachable: "The provider can’t be reached.",
  superseded: "A newer sign-in replaced this one.",
};

export type OutsideAccount = keyof ReturnType<typeof describeAccounts>;

export interface McpSignIn {
  agent: Thread["agent"];
  connectionId: string;
}

/** Has the service begin a sign-in and the client take the person through it. Only the service gets the tokens. */
export async function connectAccount(
  account: OutsideAccount,
  details: { region?: string },
  { call }: Pick<BackendLink, "call">,
  signal: AbortSignal,
): Promise<void> {
  const { authorize, cancel, prepare, start } = describeAccounts(client.desktopShell!)[account];
  const { flowId, redirectUri } = await take(prepare({ region: "", ...details }));
  const giveUp = () => void take(cancel({ flowId })).catch(console.warn);
  signal.addEventListener("abort", giveUp);
  // An abort during `prepare` came before the listener was there, so it has to be caught here.
  // Until then there was no `flowId` to cancel.
  if (signal.aborted) return giveUp();
  const attempt = await call<{ attemptId: string; authorizationUrl: string }>(start, { ...details, redirectUri });
  const completion = await take(authorize({ ...attempt, flowId }));
  if (completion.state !== "connected") throw new Error(explain(completion.failureCode));
}

/**
 * `connectAccount` calls these methods detached from `shell`, so they can't rely on `this`. The
 * keys also make up `OutsideAccount`.
 */
function describeAccounts(shell: DesktopPageObjects["desktopShell"]) {
  return {
    aws: {
      start: "awsIdentityCenterPkce:startForViewer",
      prepare: shell.prepareAwsIdentityCenterPkce,
      authorize: shell.authorizeAwsIdentityCenterPkce,
      cancel: shell.cancelAwsIdentityCenterPkce,
    },
    googleCloud: {
      start: "googleCloud:startForViewer",
      prepare: shell.prepareGoogleCloudPkce,
      authorize: shell.authorizeGoogleCloudPkce,
      cancel: shell.cancelGoogleCloudPkce,
    },
  };
}

/** Has the client sign an agent in to an MCP server. */
export async function connectMcpServer(server: McpSignIn, signal: AbortSignal): Promise<void> {
  const { authorizeMcpOauth, cancelMcpOauth } = client.desktopShell!;
  // The server itself names the sign-in to cancel, so this can be registered before the sign-in
  // begins.
  signal.addEventListener("abort", () => void cancelMcpOauth(server).catch(console.warn));
  await take(authorizeMcpOauth(server));
}

/**
 * Turns an answer with `ok: false` into an exception; a rejected promise passes through unchanged.
 */
async function take<Value>(
  answer: Promise<{ ok: true; value: Value } | { ok: false; errorCode: string }>,
): Promise<Value> {
  const outcome = await answer;
  if (!outcome.ok) throw new Error(explain(outcome.errorCode));
  return outcome.value;
}

function explain(code: string): string {
  // "callback_timeout" gives "The sign-in took too long. Try again."; an unlisted code gets the
  // general sentence.
  return `${FAILURES[code] ?? "The sign-in did not finish."} Try again.`;
}
