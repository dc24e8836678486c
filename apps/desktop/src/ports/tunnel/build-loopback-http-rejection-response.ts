import type { LoopbackHttpRejectionReason } from "./inspect-loopback-client-traffic.ts";

const STATUS: Record<LoopbackHttpRejectionReason, string> = {
  invalid_request_line: "400 Bad Request",
  invalid_header: "400 Bad Request",
  duplicate_host: "400 Bad Request",
  missing_host: "400 Bad Request",
  invalid_authority: "421 Misdirected Request",
  header_too_large: "431 Request Header Fields Too Large",
  header_timeout: "408 Request Timeout",
};
const BODY = "This forwarded port only accepts local HTTP hostnames.\n";

export function buildLoopbackHttpRejectionResponse(reason: LoopbackHttpRejectionReason): Buffer {
  const head = [
    `HTTP/1.1 ${STATUS[reason]}`,
    "Connection: close",
    "Cache-Control: no-store",
    "Content-Type: text/plain; charset=utf-8",
    `Content-Length: ${BODY.length}`,
  ];
  return Buffer.from(`${head.join("\r\n")}\r\n\r\n${BODY}`);
}
