/*
 * Reads the head of an HTTP/1.x request from raw bytes and decides from its Host header where the
 * request belongs. It keeps no state: while the result is "incomplete", the caller has to call
 * again with the earlier bytes included. The size limit is checked first, then the request line,
 * the headers and the authority, and the first fault found ends the inspection. Body bytes after
 * the blank line are not looked at.
 */
import { assertLocalPreviewPort, LOCAL_PREVIEW_LABEL_PATTERN } from "./derive-local-preview-hostname-label.ts";

/** The most bytes that the request line and the headers may take. */
export const LOCAL_PREVIEW_MAX_HEADER_BYTES = 16 * 1024;

export type LocalPreviewRequestInspection =
  | { kind: "incomplete" }
  /** Names a machine by its label. */
  | { kind: "ready"; hostnameLabel: string; headerBytes: number }
  /** Names no machine, like plain localhost. */
  | { kind: "ordinary"; headerBytes: number }
  | { kind: "invalid"; reason: LocalPreviewRequestFault };

export type LocalPreviewRequestFault =
  | "header_too_large"
  | "invalid_request_line"
  | "invalid_header"
  | "duplicate_host"
  | "missing_host"
  | "invalid_authority";

const HEAD_END = "\r\n\r\n";
/**
 * The target must start with "/" or "*", so a full URL as the target is refused and can't name a
 * different host than the Host header.
 */
const REQUEST_LINE = /^[A-Z!#$%&'*+.^_`|~-]+ [/*][^ ]* HTTP\/1\.[01]$/;
const HEADER_NAME = /^[!#$%&'*+.^_`|~0-9a-z-]+$/;

/** Finds out which machine a request is for. `bytes` is everything that has arrived on the connection so far. */
export function inspectLocalPreviewHttpRequest({
  allowOrdinaryAuthority = false,
  bytes,
  localPort,
  maxHeaderBytes = LOCAL_PREVIEW_MAX_HEADER_BYTES,
}: {
  bytes: Uint8Array;
  localPort: number;
  allowOrdinaryAuthority?: boolean;
  maxHeaderBytes?: number;
}): LocalPreviewRequestInspection {
  assertLocalPreviewPort(localPort);
  if (!Number.isInteger(maxHeaderBytes) || maxHeaderBytes <= 0) {
    throw new Error("Local preview max header bytes must be a positive integer.");
  }
  // A view on the same memory, not a copy. The offset and length matter because `bytes` may be a
  // slice of a larger buffer.
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const headEnd = buffer.indexOf(HEAD_END);
  const headerBytes = headEnd + HEAD_END.length;
  // Without an end, 16,384 bytes are already too many, since the end could only come after them. A
  // complete head of exactly 16,384 bytes still passes.
  if (headEnd < 0 ? buffer.length >= maxHeaderBytes : headerBytes > maxHeaderBytes) return refuse("header_too_large");
  if (headEnd < 0) return { kind: "incomplete" };

  const [requestLine, ...headers] = buffer.toString("latin1", 0, headEnd).split("\r\n");
  if (!REQUEST_LINE.test(requestLine!)) return refuse("invalid_request_line");
  const host = findHost(headers);
  if ("reason" in host) return refuse(host.reason);
  const authority = readAuthority(host.value, localPort);
  if (authority.kind === "preview") return { kind: "ready", hostnameLabel: authority.label, headerBytes };
  if (authority.kind === "ordinary" && allowOrdinaryAuthority) return { kind: "ordinary", headerBytes };
  return refuse("invalid_authority");
}

function findHost(headers: string[]): { value: string } | { reason: LocalPreviewRequestFault } {
  let value: string | null = null;
  for (const line of headers) {
    const nameEnd = line.indexOf(":");
    const name = line.slice(0, Math.max(nameEnd, 0)).trim().toLowerCase();
    // The blank is looked for in the whole line because `name` is already trimmed. A line without
    // a colon has an empty name, which the pattern refuses.
    if (/^[ \t]/.test(line) || !HEADER_NAME.test(name)) return { reason: "invalid_header" };
    if (name !== "host") continue;
    if (value !== null) return { reason: "duplicate_host" };
    value = line.slice(nameEnd + 1);
  }
  return value === null ? { reason: "missing_host" } : { value };
}

function readAuthority(
  host: string,
  localPort: number,
): { kind: "ordinary" | "invalid" } | { kind: "preview"; label: string } {
  const authority = host.trim().toLowerCase();
  const nameEnd = authority.lastIndexOf(":");
  // Without a colon the name is empty, so a host that has no port counts as ordinary, even
  // "<label>.localhost".
  const name = authority.slice(0, Math.max(nameEnd, 0));
  if (!name.endsWith(".localhost")) return { kind: "ordinary" };
  const label = name.slice(0, -".localhost".length);
  // The port is compared as text, so "03000" doesn't match 3000.
  const isPreview = authority.slice(nameEnd + 1) === String(localPort) && LOCAL_PREVIEW_LABEL_PATTERN.test(label);
  return isPreview ? { kind: "preview", label } : { kind: "invalid" };
}

function refuse(reason: LocalPreviewRequestFault): LocalPreviewRequestInspection {
  return { kind: "invalid", reason };
}
