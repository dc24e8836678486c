/*
 * Runs the whole path from a frame of the CLI to its rewritten text, with real files in a
 * temporary folder and a mocked machine. `transform` turns either outcome into a string, the new
 * frame or the error's message, so that a test can compare one value. The mock records its
 * requests, which shows how far an upload got and whether its batch was aborted. Tests replace
 * single responses to make the machine fail.
 */
import { createHash } from "node:crypto";
import { appendFileSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { transformDesktopCodexLocalImages } from "./transform-desktop-codex-local-images.ts";

const MIB = 1024 ** 2;
const PNG = Buffer.from("89504e470d0a1a0a", "hex");
const JPEG = Buffer.from("ffd8ff00", "hex");
const INVALID_FRAME = "Codex local-image input used an invalid protocol frame.";

const cwd = mkdtempSync(join(tmpdir(), "images-"));
beforeAll(() => {
  writeFileSync(join(cwd, "small é.png"), PNG);
  writeFileSync(join(cwd, "photo.jpg"), JPEG);
  writeFileSync(join(cwd, "moving.gif"), "GIF89a");
  symlinkSync("small é.png", join(cwd, "link.png"));
  // 5 MiB needs three parts, 20 MiB is exactly the limit for one picture, and the last file is one
  // byte over it.
  for (const [name, size] of [
    ["5.png", 5 * MIB],
    ["20.png", 20 * MIB],
    ["more.png", 20 * MIB + 1],
  ] as const) {
    writeFileSync(join(cwd, name), PNG);
    // Extends the file with zeros after the signature, which is enough to be taken for a PNG.
    truncateSync(join(cwd, name), size);
  }
});
afterAll(() => rmSync(cwd, { recursive: true }));

type Answer = (frame: Record<string, unknown>) => object;

/** A machine that accepts pictures. `changes` replaces its responses to some requests. */
function createMachine(changes: Record<string, Answer> = {}) {
  // Kept between requests, because the response to the finish must repeat the metadata that came
  // with the start.
  const batch = { images: [] as { name: string }[] };
  const answers: Record<string, Answer> = {
    native_agent_image_batch_start_v1({ images }) {
      batch.images = images as typeof batch.images;
      return { status: "ready", batchId: "b", images: batch.images.map((_, index) => ({ imageId: `i${index}` })) };
    },
    // Repeats the part's place and size, which the upload compares with what it sent, and leaves
    // out the data and its checksum.
    native_agent_image_part_write_v1: ({ data: _, sha256: __, ...place }) => ({ ...place, status: "ok" }),
    native_agent_image_batch_finish_v1: () => ({
      ...{ status: "completed", batchId: "b" },
      images: batch.images.map((image, index) => ({ ...image, imageId: `i${index}`, path: `/there/${image.name}` })),
    }),
    native_agent_image_batch_abort_v1: () => ({}),
    ...changes,
  };
  const request = vi.fn(async (payload: object, _responseType: string, _timeoutMs?: number) => {
    const { type, ...fields } = payload as { type: string };
    return { requestId: "r", ...answers[type]!(fields) };
  });
  return {
    request,
    // The names of the requests in order, without the 19 characters of "native_agent_image_" and
    // the "_v1" at the end: "batch_start", for example.
    asked: () => request.mock.calls.map(([payload]) => (payload as { type: string }).type.slice(19, -3)),
  };
}

function transform(data: string, machine = createMachine(), signal = new AbortController().signal) {
  const upload = { channel: machine, clientThreadId: "t", cwd, signal };
  // An error becomes its message, so a test that expects a frame also fails visibly when the
  // transformation throws.
  return transformDesktopCodexLocalImages({ ...upload, data }).then(
    (result) => result.data,
    ({ message }: Error) => message,
  );
}

const turn = (...paths: string[]) =>
  JSON.stringify({ method: "turn/start", params: { input: paths.map((path) => ({ type: "localImage", path })) } });

// The second frame repeats the key "a" and still passes, since duplicates matter only once a local
// picture is found. The third has a trailing comma, so `JSON.parse` refuses it.
test.each([
  ["another method", `{"method":"turn/steer","params":{"input":[{"type":"localImage","path":"small é.png"}]}}`],
  ["only inline pictures", `{"a":1,"a":2,"method":"turn/start","params":{"input":[{"type":"image","url":"data:"}]}}`],
  ["invalid JSON", `${turn("small é.png")},`],
])("a frame with %s passes as it is", async (_name, frame) => {
  const machine = createMachine();
  expect(await transform(frame, machine)).toBe(frame);
  expect(machine.request).not.toHaveBeenCalled();
});

test("changes only the paths in a frame, and uploads the pictures in parts that fit into a frame", async () => {
  const machine = createMachine();
  // The odd spacing, `1.0` and the escaped letter would all change if the frame were parsed and
  // written again, so they prove that only the paths are replaced.
  const frame = (png: string, jpeg: string) =>
    `{ "method":"turn/start", "id": 1.0, "params":{"input":[{"type":"text","text":"\\u00e9"}, {"path" : ${png},"type":"localImage"},
      {"type":"localImage","path":${jpeg},"detail":"high"}]} }`;
  const sent = frame(`"5.png"`, `"./photo.jpg"`);
  expect(await transform(sent, machine)).toBe(frame(`"/there/terminal-image-1.png"`, `"/there/terminal-image-2.jpg"`));

  const parts = machine.request.mock.calls.filter(([payload]) => "partIndex" in payload);
  // Values 2 to 5 of a part are `imageId`, `partIndex`, `offsetBytes` and `sizeBytes`, so this
  // depends on the order in which the upload builds its message. Even a part of 2 MiB is estimated
  // at 5,000 + 2 × 2,000 = 9,000 ms, which is raised to the minimum of 15,000.
  expect(parts.map(([part, , timeoutMs]) => [...Object.values(part).slice(2, 6), timeoutMs])).toEqual([
    ["i0", 0, 0, 2 * MIB, 15_000],
    ["i0", 1, 2 * MIB, 2 * MIB, 15_000],
    ["i0", 2, 4 * MIB, MIB, 15_000],
    ["i1", 0, 0, JPEG.length, 15_000],
  ]);
  const { data, sha256 } = parts[3]![0] as Record<string, string>;
  expect([Buffer.from(data!, "base64"), sha256]).toEqual([JPEG, createHash("sha256").update(JPEG).digest("hex")]);
  // The pictures have 5 MiB and 4 bytes together, which counts as 6 MiB: 5,000 + 6 × 2,000 =
  // 17,000 ms, doubled for the finish.
  expect(machine.request.mock.calls.at(-1)).toEqual([
    { type: "native_agent_image_batch_finish_v1", batchId: "b" },
    "native_agent_image_batch_finish_result_v1",
    34_000,
  ]);
});

// Three pictures of 20 MiB are each allowed, but the third brings the sum to 60 MiB. Eleven
// missing files give the error about their number, as they are counted before the first is read.
test.each([
  [["missing.png"], "Codex Terminal could not read that local image."],
  [["link.png"], "Codex Terminal cannot use that local image."],
  [["."], "Codex Terminal cannot use that local image."],
  [["more.png"], "Codex Terminal cannot use that local image."],
  [["moving.gif"], "Codex Terminal supports local PNG and JPEG images."],
  [["20.png", "20.png", "20.png"], "Those local images are larger than 50 MiB combined."],
  [Array(11).fill("missing.png"), "Codex Terminal supports up to 10 images per message."],
  [[""], INVALID_FRAME],
])("refuses the pictures %j without uploading any", async (paths, message) => {
  const machine = createMachine();
  expect(await transform(turn(...paths), machine)).toBe(message);
  expect(machine.request).not.toHaveBeenCalled();
});

// The same file may be named repeatedly: each mention is uploaded under its own number, counted
// from 1.
test("a message may have ten pictures", async () => {
  const arrived = Array.from({ length: 10 }, (_, index) => `/there/terminal-image-${index + 1}.jpg`);
  expect(await transform(turn(...Array(10).fill("photo.jpg")))).toBe(turn(...arrived));
});

test("refuses a frame with duplicate keys", async () => {
  const twice = `{"type":"localImage","path":"photo.jpg","path":"small é.png"}`;
  expect(await transform(`{"method":"turn/start","params":{"input":[${twice}]}}`)).toBe(INVALID_FRAME);
});

test("a picture that changes while it is read isn't sent", async () => {
  const path = join(cwd, "growing.png");
  writeFileSync(path, PNG);
  const { signal } = new AbortController();
  // `throwIfAborted` is called before the first `lstat` and before each read.
  vi.spyOn(signal, "throwIfAborted")
    .mockReturnValueOnce()
    .mockImplementationOnce(() => appendFileSync(path, "x"));
  const message = "The local image changed while Codex was reading it.";
  expect(await transform(turn("growing.png"), createMachine(), signal)).toBe(message);
});

const refusal = (code: string) => () => ({ status: "error", error: { code } });
const INVALID_RESULT = "Codex Terminal received an invalid image upload result.";
const [START, WRITE, FINISH] = ["batch_start", "part_write", "batch_finish"].map(
  (each) => `native_agent_image_${each}_v1`,
);

// The last column shows when an abort is due. A start that fails yields no batch id, so nothing is
// aborted; once a batch is open, each failure ends with "batch_abort".
test.each<[string, Record<string, Answer>, string, string[]]>([
  [
    "is full",
    { [WRITE!]: refusal("remote_storage_full") },
    "Codex Terminal could not upload the local image (remote storage full).",
    ["batch_start", "part_write", "batch_abort"],
  ],
  ["refuses with an unknown error code", { [START!]: refusal("tired") }, INVALID_RESULT, ["batch_start"]],
  [
    "confirms another part",
    { [WRITE!]: (part) => ({ ...part, status: "ok", offsetBytes: 1 }) },
    INVALID_RESULT,
    ["batch_start", "part_write", "batch_abort"],
  ],
  [
    "returns no absolute path",
    { [FINISH!]: () => ({ status: "completed", batchId: "b", images: [{ imageId: "i0", path: "there" }] }) },
    INVALID_RESULT,
    ["batch_start", "part_write", "batch_finish", "batch_abort"],
  ],
])("an upload fails and leaves no open batch when the machine %s", async (_name, changes, message, asked) => {
  const machine = createMachine(changes);
  expect(await transform(turn("photo.jpg"), machine)).toBe(message);
  expect(machine.asked()).toEqual(asked);
});

test("skips the upload if the machine already has the batch, and aborts an upload when its terminal ends", async () => {
  const path = "/there/again.jpg";
  const sha256 = createHash("sha256").update(JPEG).digest("hex");
  const image = { mimeType: "image/jpeg", name: "terminal-image-1.jpg", sha256, sizeBytes: JPEG.length };
  const images = [{ ...image, imageId: "i0", path }];
  // The metadata must equal what the upload computes from the file, or the response would be
  // refused.
  const known = createMachine({ [START!]: () => ({ status: "completed", batchId: "b", images }) });
  expect(await transform(turn("photo.jpg"), known)).toBe(turn(path));
  expect(known.asked()).toEqual(["batch_start"]);

  const leaving = new AbortController();
  const machine = createMachine({
    [WRITE!]({ data: _, ...place }) {
      // The signal is aborted while the first of three parts is answered. The upload notices
      // before it sends the second, and still asks the machine to abort the batch.
      leaving.abort(new Error("Gone."));
      return { ...place, status: "ok" };
    },
  });
  expect(await transform(turn("5.png"), machine, leaving.signal)).toBe("Gone.");
  expect(machine.asked()).toEqual(["batch_start", "part_write", "batch_abort"]);
});
