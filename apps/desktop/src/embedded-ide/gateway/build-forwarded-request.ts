import type { IncomingMessage } from "node:http";
import { DESKTOP_EMBEDDED_IDE_AUTH_HEADER, type RawHeaders } from "./is-authorized-desktop-embedded-ide-request.ts";

/** The headers that are forwarded to the machine: all but the capability. */
export function buildForwardedHeaders(rawHeaders: RawHeaders): Record<string, string | string[]> {
  const groups = Map.groupBy(listForwarded(rawHeaders), ([name]) => name.toLowerCase());
  return Object.fromEntries(
    [...groups.values()].map((lines) => {
      const [name, value] = lines[0]!;
      return [name, lines.length === 1 ? value : lines.map((line) => line[1])];
    }),
  );
}

/** A WebSocket's request as it goes over the wire, without the capability. */
export function buildUpgradeRequestBytes({
  httpVersion,
  method = "GET",
  rawHeaders,
  url = "/",
}: Pick<IncomingMessage, "httpVersion" | "method" | "rawHeaders" | "url">): Buffer {
  const lines = listForwarded(rawHeaders).map(([name, value]) => `${name}: ${value}\r\n`);
  // Latin-1 restores the headers' bytes, since Node has decoded them as such.
  return Buffer.from(`${method} ${url} HTTP/${httpVersion}\r\n${lines.join("")}\r\n`, "latin1");
}

function listForwarded(rawHeaders: RawHeaders): [name: string, value: string][] {
  return rawHeaders.flatMap((name, index): [string, string][] =>
    index % 2 === 0 && name.toLowerCase() !== DESKTOP_EMBEDDED_IDE_AUTH_HEADER ? [[name, rawHeaders[index + 1]!]] : [],
  );
}
