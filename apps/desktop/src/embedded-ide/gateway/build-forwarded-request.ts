import type { IncomingMessage } from "node:http";
import { DESKTOP_EMBEDDED_IDE_AUTH_HEADER, type RawHeaders } from "./is-authorized-desktop-embedded-ide-request.ts";

/** What the machine gets of a request's headers: all but the capability. */
export function buildForwardedHeaders(rawHeaders: RawHeaders): Record<string, string | string[]> {
  const groups = Map.groupBy(listForwarded(rawHeaders), ([name]) => name.toLowerCase());
  return Object.fromEntries(
    [...groups.values()].map((lines) => {
      const [name, value] = lines[0]!;
      return [name, lines.length === 1 ? value : lines.map((line) => line[1])];
    }),
  );
}

/** The same request for a WebSocket, as it goes over the wire. */
export function buildUpgradeRequestBytes({
  httpVersion,
  method = "GET",
  rawHeaders,
  url = "/",
}: Pick<IncomingMessage, "httpVersion" | "method" | "rawHeaders" | "url">): Buffer {
  const lines = listForwarded(rawHeaders).map(([name, value]) => `${name}: ${value}\r\n`);
  // Its bytes came in as characters.
  return Buffer.from(`${method} ${url} HTTP/${httpVersion}\r\n${lines.join("")}\r\n`, "latin1");
}

function listForwarded(rawHeaders: RawHeaders): [name: string, value: string][] {
  return rawHeaders.flatMap((name, index): [string, string][] =>
    index % 2 === 0 && name.toLowerCase() !== DESKTOP_EMBEDDED_IDE_AUTH_HEADER ? [[name, rawHeaders[index + 1]!]] : [],
  );
}
