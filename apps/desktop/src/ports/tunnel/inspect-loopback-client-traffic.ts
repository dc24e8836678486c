import { isAllowedLoopbackAuthority } from "./is-allowed-loopback-authority.ts";

/** The most bytes that the request line and the headers may take. */
export const LOOPBACK_HTTP_MAX_HEADER_BYTES = 16 * 1024;
/** How long a program may take to send a request's headers. */
export const LOOPBACK_HTTP_HEADER_TIMEOUT_MS = 5_000;

export type LoopbackHttpRejectionReason =
  | "invalid_request_line"
  | "invalid_header"
  | "duplicate_host"
  | "missing_host"
  | "invalid_authority"
  | "header_too_large"
  | "header_timeout";

export type LoopbackTrafficInspection =
  /** Not HTTP. */
  | { kind: "raw" }
  /** May still become a request. */
  | { kind: "incomplete" }
  | { kind: "allowed_http"; headerBytes: number }
  | { kind: "rejected_http"; reason: LoopbackHttpRejectionReason };

const HTTP_BEGINNING = /^[\w!#$%&'*+.^`|~-]+ [/*]/;
const REQUEST_LINE = /^[\w!#$%&'*+.^`|~-]+ (?:\*|\/[!-~]*) HTTP\/1\.[01]$/;
const TOKEN = /^[\w!#$%&'*+.^`|~-]+$/;
const VISIBLE = /^[!-~]*$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no header may hold these characters.
const FORBIDDEN_IN_VALUE = /[\0-\x08\x0a-\x1f\x7f]/;

/**
 * Judges the first bytes of a local program's connection, all that have arrived so far. Any website can send the
 * person's browser to a forwarded port, under a hostname of its own that resolves to this computer. Only the Host
 * header reveals that.
 */
export function inspectLoopbackClientTraffic({
  bytes,
  maxHeaderBytes = LOOPBACK_HTTP_MAX_HEADER_BYTES,
}: {
  bytes: Uint8Array;
  maxHeaderBytes?: number;
}): LoopbackTrafficInspection {
  if (!Number.isInteger(maxHeaderBytes) || maxHeaderBytes <= 0) {
    throw new Error("Loopback HTTP max header bytes must be a positive integer.");
  }
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("latin1");
  const lineEnd = text.indexOf("\r\n");
  // Git's protocol puts a NUL before the host name, which no browser sends.
  if (text.slice(0, lineEnd < 0 ? undefined : lineEnd).includes("\0")) return { kind: "raw" };
  const line = lineEnd < 0 ? inspectUnfinishedLine(text) : inspectLine(text.slice(0, lineEnd));
  if (line && line.kind !== "incomplete") return line;

  const headEnd = line ? -1 : text.indexOf("\r\n\r\n", lineEnd);
  const headerBytes = headEnd + 4;
  if (headEnd < 0 ? text.length >= maxHeaderBytes : headerBytes > maxHeaderBytes) return reject("header_too_large");
  if (headEnd < 0) return { kind: "incomplete" };
  const reason = findHeaderFault(text.slice(lineEnd, headEnd).split("\r\n").slice(1));
  return reason ? reject(reason) : { kind: "allowed_http", headerBytes };
}

/** False for a single word, even though that could still have become a request. */
export function beginsLikeHttp(bytes: Buffer): boolean {
  return HTTP_BEGINNING.test(bytes.toString("latin1"));
}

/** Returns null for a valid request line: then the headers decide. */
function inspectLine(line: string): LoopbackTrafficInspection | null {
  if (!HTTP_BEGINNING.test(line)) return { kind: "raw" };
  return REQUEST_LINE.test(line) ? null : reject("invalid_request_line");
}

function inspectUnfinishedLine(text: string): LoopbackTrafficInspection {
  const methodEnd = text.indexOf(" ");
  const method = methodEnd < 0 ? text : text.slice(0, methodEnd);
  if (text !== "" && !TOKEN.test(method)) return { kind: "raw" };
  if (methodEnd < 0 || methodEnd === text.length - 1) return { kind: "incomplete" };
  if (!HTTP_BEGINNING.test(text)) return { kind: "raw" };

  const targetEnd = text.indexOf(" ", methodEnd + 1);
  const isPossible =
    targetEnd < 0
      ? VISIBLE.test(text.slice(methodEnd + 1))
      : ["HTTP/1.0\r\n", "HTTP/1.1\r\n"].some((version) => version.startsWith(text.slice(targetEnd + 1)));
  return isPossible ? { kind: "incomplete" } : reject("invalid_request_line");
}

function findHeaderFault(lines: string[]): LoopbackHttpRejectionReason | null {
  let host: string | null = null;
  for (const line of lines) {
    const nameEnd = line.indexOf(":");
    const value = line.slice(nameEnd + 1);
    if (nameEnd < 0 || !TOKEN.test(line.slice(0, nameEnd)) || FORBIDDEN_IN_VALUE.test(value)) return "invalid_header";
    if (line.slice(0, nameEnd).toLowerCase() !== "host") continue;
    if (host !== null) return "duplicate_host";
    host = value;
  }
  if (host === null) return "missing_host";
  return isAllowedLoopbackAuthority(host) ? null : "invalid_authority";
}

function reject(reason: LoopbackHttpRejectionReason): LoopbackTrafficInspection {
  return { kind: "rejected_http", reason };
}
