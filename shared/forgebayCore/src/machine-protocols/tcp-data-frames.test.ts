/*
 * Holds the hand-written frame code to the behaviour of `JSON.parse`, both for frames that take
 * its shortcut and for those that fall back to a full parse.
 */
import { expect, test } from "vitest";
import { buildTcpDataFrame, parseFrame } from "./tcp-data-frames.ts";

test("a frame of bytes is plain JSON with base64", () => {
  // The view starts at byte 2 of a larger buffer, so ignoring its offset or length would encode
  // other bytes.
  const bytes = new Uint8Array(Buffer.from("..hello\xff..", "latin1").buffer).subarray(2, 8);
  const frame = buildTcpDataFrame('a "channel" ü', bytes);
  const read = { type: "tcp_data", channelId: 'a "channel" ü', data: Buffer.from(bytes).toString("base64") };
  expect(JSON.parse(String(frame))).toEqual(read);
  expect(parseFrame(frame)).toEqual(read);
});

test.each([
  '{"data":"aGk=","type":"tcp_data"}',
  '{"type": "tcp_data", "data": "aGk="}',
  '{"data":"a\\"b\\/c","note":"d"}',
  '{"data":"größer","note":"ü\\n"}',
  '{"data":""}',
  '{"error":{"data":"within"},"data":"without"}',
  '{"error":{"data":"within"},"data":""}',
  '{"error":{"data":"within"}}',
  '{"data":"\\\\"}',
  '["data","x"]',
  "null",
])("reads %s as JSON.parse does", (text) => {
  expect(parseFrame(Buffer.from(text))).toEqual(JSON.parse(text));
});

// The first text does take the shortcut: what remains without its data is `{"data":""`, which
// still fails for want of a brace.
test.each(['{"data":"aGk="', '{"data":"aGk', '"data":"aGk="}', ""])("refuses %s", (text) => {
  expect(() => parseFrame(Buffer.from(text))).toThrow(SyntaxError);
});
