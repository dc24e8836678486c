/*
 * Decides what becomes of each paused request. A page's documents go through the navigation first,
 * which may refuse them; then a hook may answer the request itself, or else the hooks can cancel
 * it or change its headers. A service worker's requests go straight to that last step. Chromium
 * holds a paused request until a command with its id arrives, so each outcome posts one.
 */
import type { ProtocolSession } from "../chromium/connection.ts";
import { createPageChannel, type PageChannel } from "../chromium/page-channel.ts";
import type { Payload, Protocol } from "../chromium/protocol.ts";
import type { RequestHooks } from "../session/web-request.ts";
import type { Navigation } from "./navigation.ts";

/**
 * Documents pause whatever the hooks want: at the request so that the navigation can refuse, at
 * the response so that it can note the status and hold the document until the page is prepared.
 */
const DOCUMENTS: Protocol.Fetch.RequestPattern[] = [
  { resourceType: "Document", requestStage: "Request" },
  { resourceType: "Document", requestStage: "Response" },
];

/**
 * Pauses the page's requests, so that the client can refuse or change them. Returns a function that unsubscribes from
 * the session's hooks.
 */
export function interceptRequests(channel: PageChannel, navigation: Navigation, hooks: RequestHooks): () => void {
  channel.on("Fetch.requestPaused", (paused) => {
    void decide(paused);
  });
  enable();
  return hooks.onChange(enable);

  // Sends the full list on each change of the hooks, so the document patterns have to be in it
  // each time.
  function enable(): void {
    channel.post("Fetch.enable", { patterns: [...DOCUMENTS, ...hooks.patterns()] });
  }

  async function decide(paused: Payload<"Fetch.requestPaused">): Promise<void> {
    const { requestId, request, resourceType, responseStatusCode, responseErrorReason } = paused;
    // Either field marks the response stage. The hooks aren't asked again there.
    if (responseStatusCode !== undefined || responseErrorReason) {
      await navigation.noteResponse(paused);
      return channel.post("Fetch.continueRequest", { requestId });
    }
    // For any reason other than "Aborted", Chromium would show an error page.
    if (resourceType === "Document" && !navigation.mayRequest(paused)) {
      return channel.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    const answer = hooks.answer(request);
    if (answer) {
      // An answer that rejects becomes null, which fails the request below.
      const arrived = await answer.then(describeAnswer, () => null);
      // Waits until the page is prepared, as at the response stage. `paused` has no status here,
      // so the navigation notes -1.
      await navigation.noteResponse(paused);
      if (arrived) channel.post("Fetch.fulfillRequest", { requestId, ...arrived });
      else channel.post("Fetch.failRequest", { requestId, errorReason: "Failed" });
      return;
    }
    await runHooks(channel, hooks, paused);
  }
}

/** Lets the session's hooks refuse or change a service worker's requests, among them the one for its own script. */
export function interceptWorkerRequests(worker: ProtocolSession, hooks: RequestHooks): void {
  const channel = createPageChannel(Promise.resolve({ session: worker }));
  channel.on("Fetch.requestPaused", (paused) => void runHooks(channel, hooks, paused));
  const patterns = hooks.patterns();
  if (patterns.length > 0) channel.post("Fetch.enable", { patterns });
  // The worker waits for this command. If it came before `Fetch.enable`, the first requests could
  // slip past the hooks.
  channel.post("Runtime.runIfWaitingForDebugger");
}

async function runHooks(
  channel: PageChannel,
  hooks: RequestHooks,
  { request, requestId }: Payload<"Fetch.requestPaused">,
): Promise<void> {
  const { cancel, requestHeaders } = await hooks.run(request);
  if (cancel) return channel.post("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
  // A list given to Chromium replaces the request's headers, so the field is left out when the
  // hooks return none. `{ A: "1" }` becomes `[{ name: "A", value: "1" }]`.
  const headers = requestHeaders && Object.entries(requestHeaders).map(([name, value]) => ({ name, value }));
  channel.post("Fetch.continueRequest", { requestId, ...(headers ? { headers } : {}) });
}

async function describeAnswer(answer: Response) {
  const body = Buffer.from(await answer.arrayBuffer()).toString("base64");
  const responseHeaders = [...answer.headers].map(([name, value]) => ({ name, value }));
  return { responseCode: answer.status, responseHeaders, body };
}
