import {
  type ClientRequest,
  type IncomingMessage,
  type RequestOptions,
  type ServerResponse,
  request as sendRequest,
} from "node:http";
import { buildForwardedHeaders } from "./build-forwarded-request.ts";
import { refuse } from "./refuse.ts";

/** The answer's status, or how it failed. */
export type RelayOutcome = number | "interrupted" | "unavailable";

/** Forwards a request and streams the answer back. Calls `onEnd` with the outcome, unless the page disconnects. */
export function relayHttpRequest({
  address,
  countBreaks,
  onEnd,
  request,
  response,
}: {
  address: Pick<RequestOptions, "agent" | "socketPath">;
  countBreaks(): number;
  onEnd(outcome: RelayOutcome): void;
  request: IncomingMessage;
  response: ServerResponse;
}): void {
  let isOver = false;
  const { headers, method = "GET", rawHeaders, url } = request;
  const hasBody = headers["content-length"] !== undefined || headers["transfer-encoding"] !== undefined;
  const isRepeatable = ["GET", "HEAD"].includes(method) && !hasBody;
  let relayed = send(address);
  request.pipe(relayed);
  response.once("close", () => {
    if (response.writableFinished) return;
    isOver = true;
    relayed.destroy();
  });

  function send(way: typeof address): ClientRequest {
    const sent = sendRequest({
      ...way,
      headers: buildForwardedHeaders(rawHeaders),
      method,
      path: url,
      setHost: false,
    });
    // After an unusable answer, such as a change of protocol, there is only a `close` event.
    sent.on("error", lose).once("close", lose).once("response", take);
    return sent;

    function lose(): void {
      if (sent !== relayed) return;
      if (isOver || !isRepeatable || !sent.reusedSocket || response.headersSent) {
        fail();
        return;
      }
      // Retries, since the request reused an idle connection that the server was just closing. The browser won't retry:
      // its own connection is still open.
      relayed = send({ ...address, agent: false });
      relayed.end();
    }
  }

  function take(answer: IncomingMessage): void {
    const { "content-length": length, "transfer-encoding": encoding } = answer.headers;
    const breaks = countBreaks();
    answer.on("error", fail).once("end", () => {
      // Counts breaks: without a length, the HTTP client takes an answer that broke off for a complete one.
      if (length || encoding || countBreaks() === breaks) end(answer.statusCode!);
      else fail();
    });
    try {
      response.writeHead(answer.statusCode!, answer.statusMessage, answer.rawHeaders);
      answer.pipe(response);
    } catch {
      // Node's HTTP client accepts some answers that its server refuses to send.
      fail();
      relayed.destroy();
    }
  }

  function fail(): void {
    end(response.headersSent ? "interrupted" : "unavailable");
  }

  function end(outcome: RelayOutcome): void {
    if (isOver) return;
    isOver = true;
    onEnd(outcome);
    if (outcome === "unavailable") refuse(response, outcome);
    else if (outcome === "interrupted") response.destroy();
  }
}
