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

/** Sends a request on and streams the answer back. `onEnd` hears how it went, unless the client has left. */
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
    // An answer that is none, such as a change of protocol, only ends the request.
    sent.on("error", lose).once("close", lose).once("response", take);
    return sent;

    function lose(): void {
      if (sent !== relayed) return;
      if (isOver || !isRepeatable || !sent.reusedSocket || response.headersSent) {
        fail();
        return;
      }
      // The server ended the idle connection at that moment, and a browser asks again only where it sees that itself.
      relayed = send({ ...address, agent: false });
      relayed.end();
    }
  }

  function take(answer: IncomingMessage): void {
    const { "content-length": length, "transfer-encoding": encoding } = answer.headers;
    const breaks = countBreaks();
    answer.on("error", fail).once("end", () => {
      // Without a length, nothing but the end of its connection ends an answer.
      if (length || encoding || countBreaks() === breaks) end(answer.statusCode!);
      else fail();
    });
    try {
      response.writeHead(answer.statusCode!, answer.statusMessage, answer.rawHeaders);
      answer.pipe(response);
    } catch {
      // Node's client lets through what its server refuses to say.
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
