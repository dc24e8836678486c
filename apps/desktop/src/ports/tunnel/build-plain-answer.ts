/** An HTTP answer in plain text, after which the connection ends. */
export function buildPlainAnswer(status: string, message: string): Buffer {
  const head = [
    `HTTP/1.1 ${status}`,
    "Content-Type: text/plain; charset=utf-8",
    `Content-Length: ${Buffer.byteLength(message) + 1}`,
    "Connection: close",
  ];
  return Buffer.from(`${head.join("\r\n")}\r\n\r\n${message}\n`);
}
