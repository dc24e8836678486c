/**
 * The frames that carry a tunnel's bytes are long and many: every copy of their base64 that is saved shows in the
 * speed of the forwarded ports.
 */
const DATA_START = Buffer.from('"data":"');
const DATA_END = '"}';

export function buildTcpDataFrame(channelId: string, bytes: Uint8Array): Buffer {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
  const start = Buffer.from(`{"type":"tcp_data","channelId":${JSON.stringify(channelId)},"data":"`);
  const frame = Buffer.allocUnsafeSlow(start.length + data.length + DATA_END.length);
  start.copy(frame);
  frame.write(data, start.length, "latin1");
  frame.write(DATA_END, start.length + data.length);
  return frame;
}

/** As `JSON.parse`, which would look for escapes in a frame's "data" and copy it once more. */
export function parseFrame(frame: Buffer): unknown {
  const start = frame.indexOf(DATA_START) + DATA_START.length;
  const end = frame.indexOf('"', start);
  const backslash = frame.indexOf("\\", start);
  // Behind a second brace it could belong to something within the frame.
  const isFramesOwn = start >= DATA_START.length && frame.lastIndexOf("{", start) === 0;
  if (isFramesOwn && end !== -1 && (backslash === -1 || backslash > end)) {
    const rest = JSON.parse(frame.toString("utf8", 0, start) + frame.toString("utf8", end));
    return Object.assign(rest, { data: frame.toString("utf8", start, end) });
  }
  return JSON.parse(String(frame));
}
