/*
 * Checks the rules of stable addresses by example: how a label follows from an ID, how a request
 * head is read, and which ports qualify. The parser tests go through the `inspect` helper, which
 * reduces a result to one string, so a table can list a label, a fault or a kind in the same
 * column. The parser's local port is 3000 throughout, which is why a host with port 3001 fails.
 */
import { expect, test } from "vitest";
import { buildLocalPreviewUrl, deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { inspectLocalPreviewHttpRequest } from "./inspect-local-preview-http-request.ts";
import { isLocalPreviewPortEntryEligible } from "./is-local-preview-port-entry-eligible.ts";

/** Computed independently of this code, since other programs must derive the same label. */
const label = "xf57kzht2c7i4wkpn5jdhwliui";

test("a machine's preview address follows from its instance ID", () => {
  // The blanks around the ID are trimmed before hashing, so this gives the same label as the bare
  // ID below.
  expect(deriveLocalPreviewHostnameLabel(" inst-harbor-api\n")).toBe(label);
  expect(buildLocalPreviewUrl({ executionInstanceId: "inst-harbor-api", remotePort: 3000 })).toBe(
    `http://${label}.localhost:3000`,
  );
  expect(() => deriveLocalPreviewHostnameLabel(" ")).toThrow("Local preview requires an execution instance ID.");
  // 1023 is the last port below the allowed range.
  expect(() => buildLocalPreviewUrl({ executionInstanceId: "inst", remotePort: 1023 })).toThrow(
    "Local preview port must be an integer from 1024 through 65535.",
  );
});

test.each([
  [`${label}.localhost:3000`, label],
  [` ${label.toUpperCase()}.LOCALHOST:3000 `, label],
  ["localhost:3000", "ordinary"],
  ["127.0.0.1", "ordinary"],
  [`${label}.localhost`, "ordinary"],
  [`${label}.localhost:3001`, "invalid_authority"],
  [`${label}.localhost:03000`, "invalid_authority"],
  [`www.${label}.localhost:3000`, "invalid_authority"],
  ["app.localhost:3000", "invalid_authority"],
])("the host %j is read as %s", (host, outcome) => {
  // The odd spelling "hOST" and the missing space after the colon show that header names ignore
  // case and that the space is optional.
  const head = `GET /a?b HTTP/1.1\r\nAccept: */*\r\nhOST:${host}\r\n\r\n`;
  expect(inspect(`${head}body`, { allowOrdinaryAuthority: true })).toBe(outcome);
  // Ordinary hosts are accepted only on request, so without the option they become a fault. The
  // other outcomes stay the same.
  expect(inspect(head)).toBe(outcome === "ordinary" ? "invalid_authority" : outcome);
});

const host = `Host: ${label}.localhost:3000`;
// The `fill` rows test both sides of the size limit. With an end, 16,384 bytes pass and 16,385
// don't; without one, 16,383 bytes may still grow, but 16,384 are refused.
test.each([
  ["", "incomplete"],
  [`GET / HTTP/1.1\r\n${host}\r\n`, "incomplete"],
  [`OPTIONS * HTTP/1.0\r\n${host}\r\n\r\n`, label],
  [`GET http://localhost:3000/ HTTP/1.1\r\n${host}\r\n\r\n`, "invalid_request_line"],
  [`GET / HTTP/2.0\r\n${host}\r\n\r\n`, "invalid_request_line"],
  [`GET  / HTTP/1.1\r\n${host}\r\n\r\n`, "invalid_request_line"],
  [`get / HTTP/1.1\r\n${host}\r\n\r\n`, "invalid_request_line"],
  [`GET / HTTP/1.1\r\n${host}\r\n folded: 1\r\n\r\n`, "invalid_header"],
  [`GET / HTTP/1.1\r\n${host}\r\nno colon\r\n\r\n`, "invalid_header"],
  [`GET / HTTP/1.1\r\n${host}\r\n: 1\r\n\r\n`, "invalid_header"],
  [`GET / HTTP/1.1\r\n${host}\r\n${host}\r\n\r\n`, "duplicate_host"],
  ["GET / HTTP/1.1\r\n\r\n", "missing_host"],
  [fill(16_384, "\r\n\r\n"), label],
  [fill(16_385, "\r\n\r\n"), "header_too_large"],
  [fill(16_383, ""), "incomplete"],
  [fill(16_384, ""), "header_too_large"],
])("request %# is read as $1", (text, outcome) => expect(inspect(text)).toBe(outcome));

test.each([
  [{}, true],
  [{ status: "forwarding_disabled" }, true],
  [{ protocol: "tcp" }, false],
  [{ remotePort: 80 }, false],
  [{ status: "internal" }, false],
  [{ status: "excluded_by_rule" }, false],
  [{ status: "local_policy_collision" }, false],
  [{ status: "local_policy_collision", holderKind: "desktop_local_preview" }, true],
])("a port with %j may have a preview address: %s", (fields, isEligible) => {
  // Each row overrides fields of an entry that is eligible as it stands, so a false result comes
  // from the overridden field.
  const entry = { protocol: "http", remotePort: 3000, status: "forwarded", ...fields };
  expect(isLocalPreviewPortEntryEligible(entry)).toBe(isEligible);
});

function inspect(text: string, options?: { allowOrdinaryAuthority: boolean }): string {
  const result = inspectLocalPreviewHttpRequest({ bytes: Buffer.from(text), localPort: 3000, ...options });
  // The 4 is the length of the blank line that ends the head. An index in the text equals a byte
  // offset here because the requests are plain ASCII.
  if ("headerBytes" in result) expect(result.headerBytes).toBe(text.indexOf("\r\n\r\n") + 4);
  if (result.kind === "ready") return result.hostnameLabel;
  return result.kind === "invalid" ? result.reason : result.kind;
}

/** A request head of `length` bytes. */
function fill(length: number, end: string): string {
  // The end counts towards the length: for 16,384 with a 4-character end, the text is padded to
  // 16,380 first.
  return `${`GET / HTTP/1.1\r\n${host}\r\nX: `.padEnd(length - end.length, "x")}${end}`;
}
