/*
 * Plays the server's side of the PostgreSQL protocol on one end of an in-memory stream pair and
 * returns the other end. Incoming bytes collect in `received` until a message is complete. `admit`
 * handles messages until the client is in, and `answer` those after that.
 */
import { type Duplex, duplexPair } from "node:stream";

/** Request codes that a client sends in place of its protocol version. */
const ENCRYPT = [80_877_103, 80_877_104];
const CANCEL = 80_877_102;
const MAX_MESSAGE_BYTES = 1024 * 1024;

/** A connection to a PostgreSQL server without data. It lets everybody in and answers each query with its text. */
export function createPracticePostgres(place: string): Duplex {
  const [near, far] = duplexPair();
  let received = Buffer.alloc(0);
  let isIn = false;
  far.on("error", () => {});
  far.on("data", (chunk: Buffer) => {
    received = Buffer.concat([received, chunk]);
    // A chunk can hold several messages or only part of one, so the loop takes what is complete
    // and leaves the rest for the next chunk.
    while (!far.writableEnded) {
      // The first messages have no type.
      const start = isIn ? 1 : 0;
      if (received.length < start + 4) return;
      // The length counts its own four bytes but not the type. A query "select 1" with its null
      // byte has length 13, so the message ends at 14 and its body takes up bytes 5 to 13.
      const end = start + received.readInt32BE(start);
      if (end < start + 4 || end > MAX_MESSAGE_BYTES) return void far.end();
      if (received.length < end) return;
      const body = received.subarray(start + 4, end);
      if (isIn) answer(String.fromCharCode(received[0]!), body);
      else admit(body.length < 4 ? CANCEL : body.readInt32BE());
      received = received.subarray(end);
    }
  });
  return near;

  function admit(request: number): void {
    // Declines encryption with a bare byte, without a length. `isIn` stays false, as the client
    // may now send its startup message unencrypted.
    if (ENCRYPT.includes(request)) return void far.write("N");
    if (request === CANCEL) return void far.end();
    isIn = true;
    send("R", int32(0));
    for (const setting of ["server_version\x0017.0", "client_encoding\0UTF8"]) send("S", `${setting}\0`);
    send("Z", "I");
  }

  function answer(type: string, body: Buffer): void {
    if (type === "X") return void far.end();
    if (type === "Q") {
      const query = body.subarray(0, -1);
      // One column of text.
      send("T", int16(1), `${place}\0`, int32(0), int16(0), int32(25), int16(-1), int32(-1), int16(0));
      send("D", int16(1), int32(query.length), query);
      send("C", "SELECT 1\0");
    } else if (type === "S") {
      send("E", "SERROR\0C0A000\0MThis practice server only takes plain queries, as psql sends them.\0\0");
    } else {
      // Sends no "Z" either: a client with prepared queries gets one error at its closing "S", not
      // one for each message.
      return;
    }
    send("Z", "I");
  }

  function send(type: string, ...parts: (Buffer | string)[]): void {
    const body = Buffer.concat(parts.map((part) => Buffer.from(part as string)));
    far.write(Buffer.concat([Buffer.from(type), int32(body.length + 4), body]));
  }
}

function int16(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeInt16BE(value);
  return bytes;
}

function int32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeInt32BE(value);
  return bytes;
}
