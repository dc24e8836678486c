/**
 * Frames with a tunnel's bytes are built and parsed by hand: they are long and many, and each additional copy of their
 * base64 slows down the forwarded ports.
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

/** Like `JSON.parse`, but faster: takes "data" without escapes as it is, and copies it once less. */
export function parseFrame(frame: Buffer): unknown {
  const start = frame.indexOf(DATA_START) + DATA_START.length;
  const end = frame.indexOf('"', start);
  const backslash = frame.indexOf("\\", start);
  // After a second "{", "data" could belong to an object within the frame.
  const isFramesOwn = start >= DATA_START.length && frame.lastIndexOf("{", start) === 0;
  if (isFramesOwn && end !== -1 && (backslash === -1 || backslash > end)) {
    const rest = JSON.parse(frame.toString("utf8", 0, start) + frame.toString("utf8", end));
    return Object.assign(rest, { data: frame.toString("utf8", start, end) });
  }
  return JSON.parse(String(frame));
}
