/*
 * Checks the parser's three outcomes for port 80: held, not held, or an error for output that it
 * can't read.
 */
import { expect, test } from "vitest";
import { netstatShowsLoopbackListener } from "./netstat-shows-loopback-listener.ts";

const HEADER = "Proto Recv-Q Send-Q  Local Address          Foreign Address        (state)";
// In the fourth case, the loopback row is only ESTABLISHED and the listening row has `*.80`, not a
// loopback address, so the answer is false.
test.each([
  ["", false],
  [`${HEADER}\ntcp4  0  0  127.0.0.1.80  *.*  LISTEN`, true],
  [`${HEADER}\ntcp6  0  0  ::1.80  *.*  LISTEN`, true],
  [`${HEADER}\ntcp4  0  0  127.0.0.1.80  127.0.0.1.5000  ESTABLISHED\ntcp46  0  0  *.80  *.*  LISTEN`, false],
  [`${HEADER}\ntcp4  0  0  127.0.0.1.8080  *.*  LISTEN`, false],
  ["tcp4  0  0  127.0.0.1.80  *.*  LISTEN", "expected columns"],
  [`${HEADER}\ntcp4  0  127.0.0.1.80  *.*  LISTEN`, "malformed TCP row"],
])("reads from netstat's output whether port 80 is taken: %j", (output, answer) => {
  const read = () => netstatShowsLoopbackListener(output, 80);
  if (typeof answer === "string") expect(read).toThrow(answer);
  else expect(read()).toBe(answer);
});
