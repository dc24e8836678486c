import { expect, test } from "vitest";
import { inspectLoopbackClientTraffic } from "./inspect-loopback-client-traffic.ts";

const inspect = (text: string) => {
  const verdict = inspectLoopbackClientTraffic({ bytes: Buffer.from(text, "latin1") });
  return verdict.kind === "rejected_http" ? verdict.reason : verdict.kind;
};
const request = (...headers: string[]) => ["GET / HTTP/1.1", ...headers, "", ""].join("\r\n");

test.each([
  ["localhost:3000", "allowed_http"],
  ["\tApp.LOCALHOST. ", "allowed_http"],
  ["127.1:80", "allowed_http"],
  ["[::1]:8080", "allowed_http"],
  ["", "invalid_authority"],
  ["0.0.0.0", "invalid_authority"],
  ["evil.example", "invalid_authority"],
  ["localhost.evil.example", "invalid_authority"],
  ["127.0.0.1.evil.example", "invalid_authority"],
  ["notlocalhost", "invalid_authority"],
  ["localhost@evil.example", "invalid_authority"],
  ["localhost, evil.example", "invalid_authority"],
  ["localhost:99999", "invalid_authority"],
])("a request for the host %j: %s", (host, verdict) => {
  expect(inspect(request(`Host:${host}`))).toBe(verdict);
});

test.each([
  ["TLS", "\x16\x03\x01\x02\0", "raw"],
  ["SSH", "SSH-2.0-OpenSSH_9.6\r\n", "raw"],
  ["a command alone", "PING\r\n", "raw"],
  ["a command with a word", "AUTH secret", "raw"],
  ["git", "0032git-upload-pack /repo.git\0host=localhost\0", "raw"],
  ["an address in full", "GET http://evil.example/ HTTP/1.1\r\n", "raw"],
  ["HTTP/2", "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n", "invalid_request_line"],
  ["a target with a blank", "GET /a b HTTP/1.1\r\n", "invalid_request_line"],
  ["a folded header", request("Host: localhost", " evil.example"), "invalid_header"],
  ["a header without a colon", request("Host: localhost", "evil"), "invalid_header"],
  ["a bare line feed in a value", request("X: 1\nHost: evil.example", "Host: localhost"), "invalid_header"],
  ["two hosts", request("Host: localhost", "HOST: localhost"), "duplicate_host"],
  ["no host", request(), "missing_host"],
])("judges a client's first bytes: %s", (_name, text, verdict) => {
  expect(inspect(text)).toBe(verdict);
});

test("a request that comes byte by byte is incomplete until its headers end, and refused beyond the limit", () => {
  const whole = request("Host: localhost", "X-Text: \xe9\t~");
  for (let length = 0; length < whole.length; length++) expect(inspect(whole.slice(0, length))).toBe("incomplete");
  expect(inspectLoopbackClientTraffic({ bytes: Buffer.from(`${whole}body`, "latin1") })).toEqual({
    kind: "allowed_http",
    headerBytes: whole.length,
  });

  const padded = (length: number) =>
    request("Host: localhost", `X: ${"x".repeat(length - request("Host: localhost", "X: ").length)}`);
  expect(inspect(padded(16_384))).toBe("allowed_http");
  expect(inspect(padded(16_385))).toBe("header_too_large");
  expect(inspect(padded(20_000).slice(0, 16_383))).toBe("incomplete");
  expect(inspect(padded(20_000).slice(0, 16_384))).toBe("header_too_large");
  expect(inspect("x".repeat(16_384))).toBe("header_too_large");
});
