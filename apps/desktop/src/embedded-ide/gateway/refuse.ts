import { type ServerResponse, STATUS_CODES } from "node:http";
import { buildPlainAnswer } from "../../ports/tunnel/build-plain-answer.ts";

const REFUSALS = {
  invalid_host: [421, "Embedded IDE origin required."],
  unauthorized: [401, "Embedded IDE authorization required."],
  unavailable: [502, "Embedded IDE unavailable."],
} as const;

export type Refusal = keyof typeof REFUSALS;

export function refuse(response: ServerResponse, refusal: Refusal): void {
  const [status, message] = REFUSALS[refusal];
  // Sets the status message, too: the response may already have that of the machine's answer.
  response.writeHead(status, STATUS_CODES[status], {
    "content-type": "text/plain; charset=utf-8",
    connection: "close",
  });
  response.end(`${message}\n`);
}

/** The same refusal as raw bytes, for a WebSocket's request. */
export function buildSocketRefusal(refusal: Refusal): Buffer {
  const [status, message] = REFUSALS[refusal];
  return buildPlainAnswer(`${status} ${STATUS_CODES[status]}`, message);
}
