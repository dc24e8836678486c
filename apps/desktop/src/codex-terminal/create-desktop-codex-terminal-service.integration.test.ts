/*
 * Runs the terminal service from opening to ending with a built helper and a small script in the
 * place of the CLI, while the machine's side is played in memory. `start` gives a test its own
 * service, records the events and the messages to the machine, and answers the drawing question as
 * a page would. Tests play the machine by calling `onMessage` and `onClose` on the recorded
 * channel options. Each service is closed after its test, before the shared helper and home
 * directory are removed.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { CodexTerminalEvent } from "../bridge/contract/codex-terminal.ts";
import { createDesktopCodexTerminalService } from "./create-desktop-codex-terminal-service.ts";
import type { DaemonChannelOptions } from "./desktop-codex-terminal-daemon-channel.ts";
import { buildTestHelper } from "./testing/build-test-helper.ts";

/**
 * The two scopes must differ in both `accountKey` and `ownerKey`: `open` compares the first and
 * `keepOnlyOwner` the second.
 */
const MIRA = createForgebayAccountScope({ viewerUserId: "mira" });
const TOMAS = createForgebayAccountScope({ viewerUserId: "tomas" });
const REQUEST = {
  ...{ mode: "new_thread", alias: "harbor", instanceId: "i1", primaryInstanceId: "i0", startupAttemptId: "a1" },
  ...{ clientThreadId: "t1", threadTitle: " " },
};
/**
 * Goes into every reply of the fake machine, so one object serves both the probe and the opening.
 */
const READY = { status: "ready", appServerCodexVersion: "1", rendererCodexVersion: "1" };
/** The client's question to the page's terminal, which answers once it has drawn all output before the question. */
const QUESTION = "\x1b[?29741$p";
const ANSWER = "\x1b[?29741;0$y";
const smallCodex = join(import.meta.dirname, "testing/small-codex.ts");

let helper: Awaited<ReturnType<typeof buildTestHelper>>;
const homeDir = mkdtempSync(join(tmpdir(), "codex-terminal-"));
const services: { closeAll(): Promise<void> }[] = [];
beforeAll(async () => {
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  helper = await buildTestHelper();
});
// `splice(0)` empties the list as it hands over the services, so no later cleanup closes them
// again. Returning the promise makes the next test wait for the closing.
afterEach(() => Promise.all(services.splice(0).map((service) => service.closeAll())));
afterAll(() => {
  vi.restoreAllMocks();
  helper.remove();
  rmSync(homeDir, { recursive: true });
});

/**
 * The points where an opening can be held. `open` and `probe` are both calls of the channel's
 * `request`.
 */
type Step = "connect" | "install" | "open" | "probe";

/**
 * Starts the service with a working machine and CLI. `hold` delays one step, `answer` changes the machine's responses.
 */
function start({ hold, answer = {} }: { hold?: { at: Step; until: Promise<void> }; answer?: object } = {}) {
  const events: CodexTerminalEvent[] = [];
  const channels: DaemonChannelOptions[] = [];
  const sent: Record<string, unknown>[] = [];
  // An object rather than a plain value, because the provider reads `scope` anew at each `open`. A
  // test switches accounts by assigning to it.
  const account = { scope: MIRA };
  // Once `until` has resolved, it no longer delays anything, so an opening that comes later passes
  // the same step.
  const pass = async (step: Step) => {
    if (hold?.at === step) await hold.until;
  };
  const service = createDesktopCodexTerminalService({
    accountScopeProvider: async () => account.scope,
    controlPlaneClient: {} as never,
    // The options are kept in order of creation: `channels[1]` belongs to the second terminal that
    // got as far as making a channel.
    createDaemonChannel(options) {
      channels.push(options);
      return {
        bufferedAmount: 0,
        // An ending that calls this has to get past the error, as the tests expect their terminals
        // to end normally all the same.
        close() {
          throw new Error("It has gone before.");
        },
        connect: () => pass("connect"),
        async request(payload, type) {
          // Only the expected response type tells the two requests apart.
          const isProbe = type.includes("probe");
          await pass(isProbe ? "probe" : "open");
          const { channelId } = payload as { channelId?: string };
          const thread = { threadId: "th", canonicalSessionPath: "/s", compatibleRendererVersions: ["0.166.0"] };
          // `answer` is spread last, so it can override any field, even `status`. It changes the
          // replies to both requests.
          return { type, requestId: "r", channelId, ...READY, ...thread, ...answer };
        },
        send: (payload) => void sent.push(payload as Record<string, unknown>),
      };
    },
    async ensureLauncher({ onInstallingChange }) {
      // Reporting true and then false is what yields the states "installing" and "opening" again
      // in the first test.
      onInstallingChange?.(true);
      await pass("install");
      onInstallingChange?.(false);
      return smallCodex;
    },
    helperPath: helper.helperPath,
    homeDir,
    isPackaged: false,
    onEvent(event) {
      events.push(event);
      // Event data is base64, so the question is encoded for the comparison. It is recognised only
      // when it makes up a whole event.
      const isAsked = event.type === "output" && event.data === btoa(QUESTION);
      // The answer is put off until the code that emitted the event has returned, as a page's
      // answer would also come later.
      if (isAsked) setImmediate(() => service.input({ sessionId: event.sessionId, data: ANSWER }));
    },
    resourcesPath: "",
  });
  services.push(service);
  // Questions are removed after joining, so that text on both sides of one reads as continuous
  // output.
  const read = () =>
    events
      .map((event) => (event.type === "output" ? Buffer.from(event.data, "base64").toString() : ""))
      .join("")
      .replaceAll(QUESTION, "");
  return {
    ...service,
    account,
    channels,
    events,
    read,
    see: (text: string) => vi.waitFor(() => expect(read()).toContain(text)),
    sent,
    // Covers all sessions of the service, in the order in which the events came.
    states: () => events.flatMap((event) => (event.type === "state" ? [[event.state, event.message]] : [])),
  };
}

test("a terminal shows the machine's thread, keeps running out of view, and is reused when opened again", async () => {
  const { channels, detach, events, input, open, read, see, sent, states } = start();
  // The second call finds the session that the first has just put in the map: " t1 " counts as
  // "t1". It names only the thread, which is enough for reuse, and it returns without waiting for
  // the opening.
  const [first, second] = await Promise.all([open(REQUEST), open({ clientThreadId: " t1 " })]);
  expect(first).toMatchObject({ clientThreadId: "t1", reused: false, state: "ready" });
  expect(second).toEqual({ ...first, reused: true, state: "opening", replayBase64: "", replaySequence: 0 });
  const { sessionId } = first;
  await see("Begun.");

  detach({ sessionId });
  // The typed line travels through the program and comes out as a message to the machine, without
  // its line break.
  input({ sessionId, data: `{"id":1}\n` });
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0]).toMatchObject({ type: "codex_tui_new_thread_data", encoding: "utf8", data: `{"id":1}` });
  const { channelId } = sent[0]!;
  channels[0]!.onMessage({ type: "codex_tui_new_thread_data", channelId, encoding: "utf8", data: `"Hello."` });
  await see("Hello.");
  input({ sessionId, data: "pour 5000000\n" });
  // 5,000,000 bytes are 500,000 runs of ten digits, and splitting at 500,000 places gives 500,001
  // parts. The terminal is detached at this point, so output must flow without a viewer.
  await vi.waitFor(() => expect(read().split("0123456789").length).toBe(500_001));
  const again = await open(REQUEST);
  // The replay keeps the last 4,194,304 bytes, so the first 805,696 digits and all earlier text
  // are gone. The exact match also shows that no question gets into the replay.
  expect(Buffer.from(again.replayBase64, "base64").toString()).toBe("0123456789".repeat(500_000).slice(-4_194_304));
  // The sequence counts output events, including those that carry a question.
  expect(again.replaySequence).toBe(events.filter(({ type }) => type === "output").length);

  input({ sessionId, data: "exit 3\n" });
  await vi.waitFor(() => expect(states().at(-1)).toEqual(["exited", "Codex exited (3)."]));
  expect(states().map(([state]) => state)).toEqual(["opening", "installing", "opening", "ready", "exited"]);
  expect(() => input({ sessionId, data: "x" })).toThrow("Codex Terminal is not open.");
});

test.each<Step>(["connect", "probe", "install", "open"])(
  "closing a terminal during the step '%s' ends its opening at once, and no events follow",
  async (at) => {
    const step = Promise.withResolvers<void>();
    const { close, events, open, states } = start({ hold: { at, until: step.promise } });
    // The rejection is caught right away, because it arrives while the test is still waiting for
    // something else.
    const outcome = open(REQUEST).catch((error: Error) => error.message);
    // The first event is the only source of the session's id before `open` returns.
    await vi.waitFor(() => expect(events).not.toEqual([]));
    await close(events[0]);
    expect(await outcome).toBe("Codex Terminal closed.");
    const count = events.length;
    // The new opening starts while the old step still hangs, then both are released together. The
    // old one must notice that it has ended and stay silent, so "ready" appears once.
    const next = open(REQUEST);
    step.resolve();
    expect(await next).toMatchObject({ reused: false, state: "ready" });
    const { sessionId } = events[0]!;
    expect(events.slice(count).filter((event) => event.sessionId === sessionId)).toEqual([]);
    expect(states().filter(([state]) => state === "ready")).toHaveLength(1);
  },
);

test("refuses a fifth terminal before reading its request, and suggests closing a detached one", async () => {
  const { close, detach, detachAll, open } = start();
  const [, second, third] = await Promise.all(
    ["a", "b", "c", "d"].map((clientThreadId) => open({ ...REQUEST, clientThreadId, threadTitle: clientThreadId })),
  );
  const limit = { code: "renderer_limit_reached", candidate: null };
  // The request has no mode or instance. That it fails with the limit shows that the limit is
  // checked first.
  await expect(open({ clientThreadId: "e" })).rejects.toMatchObject(limit);
  // Only the date is faked, so real timers keep working. The third terminal is parked one
  // millisecond before the second, which makes it the candidate.
  vi.useFakeTimers({ toFake: ["Date"] });
  detach(third);
  vi.advanceTimersByTime(1);
  detach(second);
  vi.useRealTimers();
  const candidate = { sessionId: third!.sessionId, clientThreadId: "c", threadTitle: "c" };
  await expect(open({ clientThreadId: "e" })).rejects.toMatchObject({ ...limit, candidate });
  await close(third);
  await open({ ...REQUEST, clientThreadId: "e" });
  // Opening "b" again brings it into view, so no terminal is parked and the candidate is null once
  // more.
  await open({ clientThreadId: "b" });
  await expect(open({ clientThreadId: "f" })).rejects.toMatchObject(limit);
  detachAll();
  await expect(open({ clientThreadId: "f" })).rejects.toMatchObject({ candidate: expect.any(Object) });
});

test("ends the terminals of the former account when another one is signed in", async () => {
  const { account, keepOnlyOwner, open, states } = start();
  await open(REQUEST);
  await keepOnlyOwner(MIRA.ownerKey);
  const countClosed = () => states().filter(([state]) => state === "closed").length;
  expect(countClosed()).toBe(0);
  account.scope = TOMAS;
  await open(REQUEST);
  expect(states()).toContainEqual(["closed", "The signed-in account changed."]);
  // The count includes both accounts: one terminal ended by the switch, and one by null.
  await keepOnlyOwner(null);
  expect(countClosed()).toBe(2);
});

test("a machine that ends the terminal says why", async () => {
  const { channels, events, open, see, states } = start();
  await open(REQUEST);
  await see("Begun.");
  const { channelId } = { channelId: "c" };
  channels[0]!.onMessage({
    type: "codex_tui_new_thread_closed",
    channelId,
    reason: "app_server_error",
    detail: "Full.",
  });
  // The real channel does the same: it passes on the closing message, then calls `onClose` without
  // an error. The reason must therefore come from `detail`.
  channels[0]!.onClose();
  await vi.waitFor(() => expect(states().at(-1)).toEqual(["disconnected", "Full."]));
  await open(REQUEST);
  channels[1]!.onClose(new Error("Gone."));
  await vi.waitFor(() => expect(states().at(-1)).toEqual(["disconnected", "Gone."]));
  expect(new Set(events.map(({ sessionId }) => sessionId)).size).toBe(2);
});

test.each([
  [{ status: "error", error: { code: "probe_failed" } }, "Codex Terminal could not open (probe failed)."],
  [{ status: "view_only", reason: "native_thread_missing" }, "The Codex thread probe returned invalid data."],
  [{ compatibleRendererVersions: ["1"] }, "The desktop Codex version is not compatible with this thread."],
])("opens no terminal when the machine answers %j", async (answer, message) => {
  const { open, states } = start({ answer });
  await expect(open(REQUEST)).rejects.toThrow(message);
  // A failed opening ends with "error" alone; no "closed" follows.
  expect(states()).toEqual([
    ["opening", null],
    ["error", message],
  ]);
});

test("refuses to resume a thread whose id is blank or looks like an option of the CLI", async () => {
  const { open, see } = start();
  const resume = { ...REQUEST, mode: "resume", sessionPath: "/s" };
  // All attempts use the same client thread, so a refused one must leave no session behind, or the
  // last `open` would reuse it instead of resuming.
  for (const threadId of ["--yolo", " "]) {
    await expect(open({ ...resume, threadId })).rejects.toThrow("Codex Terminal requires a Codex thread.");
  }
  await open({ ...resume, threadId: "01a2" });
  await see("Resumed 01a2.");
});
