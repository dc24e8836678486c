/*
 * Drives the passkey broker over real WebSocket connections to a fake daemon, with the test
 * playing both the machine and the person. `createBroker` replaces the broker's dependencies with
 * spies whose questions stay open until a test answers them. `connect` builds on it: it completes
 * the handshake and returns helpers that send the machine's frames and check the broker's. Most
 * tests then announce a prompt, let it be claimed and answer it, or break off somewhere along that
 * path. The daemon and the broker are shared variables, so each test has to set `broker` before
 * the cleanup disposes of it.
 */
import { once } from "node:events";
import { createServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import { UpgradeRequiredError } from "@orvane/forgebay-core/upgrade-required";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type WebSocket as Socket, WebSocket } from "ws";
import { FAKE_CHALLENGE, type FakeDaemon, startFakeDaemon } from "../../machine-daemon/fake-daemon.ts";
import type { DesktopPasskeyExecutionResult } from "../executor/create-desktop-passkey-executor.ts";
import { createDesktopPasskeyBroker } from "./create-desktop-passkey-broker.ts";

const target = { grantScope: "viewer", instanceId: "i1", provider: "e2b", providerInstanceId: "box-1" } as const;
/**
 * The address is built from the provider and its instance id alone, so both targets share one URL.
 * The broker still sees another machine, because it compares whole targets.
 */
const other = { ...target, instanceId: "i2" };
const createdAt = "2026-03-01T10:00:00Z";
const READY = { browserPasskeyBroker: true };
const CHALLENGE = { ...FAKE_CHALLENGE, audience: "session" };

let daemon: FakeDaemon;
let broker: ReturnType<typeof createBroker>;

beforeEach(async () => {
  daemon = await startFakeDaemon();
});
afterEach(() => {
  vi.useRealTimers();
  broker.dispose();
  daemon.close();
});

/** A client whose user has allowed passkeys, refused them, or not answered yet (null). */
function createBroker(choice: boolean | null = true) {
  // Both kinds of question land in this one list, in the order they were asked, and stay there
  // once answered. If the person is first asked about enabling, that is entry 0 and the ceremony
  // is entry 1.
  const asked: { signal: AbortSignal; answer(value: unknown): void }[] = [];
  const ask = (question: { signal?: AbortSignal }) => {
    const { promise, resolve } = Promise.withResolvers<never>();
    asked.push({ signal: question.signal!, answer: resolve as (value: unknown) => void });
    return promise;
  };
  // Read afresh at each call of `isEnabled` and `shouldPromptToEnable`, so a test can change the
  // settings while the broker runs.
  const state = { choice, isSaveBroken: false };
  const sockets: string[] = [];
  const spies = {
    issueGrant: vi.fn(({ request }) => daemon.describe().issueGrant(request)),
    executePrompt: vi.fn((question) => ask(question) as Promise<DesktopPasskeyExecutionResult>),
    confirmEnable: vi.fn((question = {}) => ask(question) as Promise<boolean>),
    rememberEnablePromptDecision: vi.fn(async ({ enabled }: { enabled: boolean }) => {
      if (state.isSaveBroken) throw new Error("disk full");
      state.choice = enabled;
    }),
  };
  const created = createDesktopPasskeyBroker({
    ...spies,
    // Records the address that the broker asked for, but connects to the local daemon. The length
    // of `sockets` is therefore the number of connection attempts.
    createSocket(url, options) {
      sockets.push(url);
      return new WebSocket(daemon.describe().wsUrl, options);
    },
    isEnabled: () => state.choice === true,
    log: () => {},
    shouldPromptToEnable: () => state.choice === null,
  });
  return { ...created, ...spies, asked, sockets, state };
}

async function connect(choice?: boolean | null) {
  broker = createBroker(choice);
  // The daemon has to expect the connection before `setTarget` opens it.
  const admitted = daemon.admit(READY, CHALLENGE);
  broker.setTarget(target);
  const machine = await admitted;
  // The broker subscribes only after it has accepted the ready message, so from here on it can
  // claim prompts.
  expect(await machine.receive()).toEqual({ type: "browser_webauthn_subscribe", requestId: expect.any(String) });
  return {
    ...machine,
    // A null id is sent as a null prompt, which means that none is waiting any more.
    announce: (id: string | null) =>
      machine.send({ type: "browser_webauthn_available", prompt: id && { id, createdAt, tabId: 3 } }),
    // Answers the claim under its own request id, which the broker insists on. `change` is spread
    // last, so it can replace the id, the prompt or the time.
    async claimed(id: string, change: object = {}) {
      const { requestId, ...claim } = await machine.receive();
      expect(claim).toEqual({ type: "browser_webauthn_claim", promptId: id });
      const prompt = { id, origin: "https://shop.example", operation: "get", optionsJson: "{}", createdAt, tabId: 3 };
      machine.send({ type: "browser_webauthn_claimed", requestId, prompt, expiresInMs: 60_000, ...change });
      return prompt;
    },
    asks: (count = 1) => vi.waitFor(() => expect(broker.asked).toHaveLength(count)),
    answered: async () => {
      const { type, requestId, ...answer } = await machine.receive();
      expect(type).toBe("browser_webauthn_response");
      return answer;
    },
  };
}

/**
 * Call it before the step that closes the socket: `once` doesn't see an event that has already
 * happened.
 */
const closing = async (socket: Socket) => {
  const [code, reason] = await once(socket, "close");
  return `${code} ${reason}`;
};

test("prompts are dealt with one after the other, and each gets its own answer", async () => {
  const machine = await connect();
  expect(broker.sockets).toEqual(["wss://8788-box-1.ports.example/.glimmet/ws/browser"]);
  // Nothing is compressed.
  expect(machine.socket.extensions).toBe("");
  const [{ grantScope, request }] = broker.issueGrant.mock.calls[0]!;
  expect([grantScope, Object.keys(request)]).toEqual(["viewer", expect.not.arrayContaining(["grantScope"])]);

  machine.announce("p1");
  const prompt = await machine.claimed("p1");
  await machine.asks();
  expect(broker.executePrompt.mock.calls[0]![0].prompt).toEqual(prompt);
  // While p1 is active there is room for one waiting id, so p3 replaces p2, which is never
  // claimed.
  for (const id of ["p2", "p3"]) machine.announce(id);
  // Frames arrive in order, so the pong shows that both announcements have reached the broker
  // before p1 is answered.
  machine.socket.ping();
  await once(machine.socket, "pong");
  broker.asked[0]!.answer({ status: "ok", credentialJson: "{1}" });
  expect(await machine.answered()).toEqual({ promptId: "p1", credentialJson: "{1}", failureReason: null });

  await machine.claimed("p3");
  await machine.asks(2);
  // No other prompt is waiting now, but the active one continues.
  machine.announce(null);
  broker.asked[1]!.answer({ status: "failed", reason: "cancelled" });
  expect(await machine.answered()).toEqual({ promptId: "p3", credentialJson: null, failureReason: "cancelled" });
});

test.each([
  ["agrees", true, false, "ceremony"],
  ["refuses", false, false, "cancelled"],
  ["agrees, but that can't be saved", true, true, "cancelled"],
])(
  "the first prompt asks whether passkeys may be used, and the person %s",
  async (_name, enabled, isSaveBroken, outcome) => {
    const machine = await connect(null);
    broker.state.isSaveBroken = isSaveBroken;
    machine.announce("p1");
    await machine.asks();
    broker.asked[0]!.answer(enabled);
    // The claim is sent in all three cases: a refusal, too, can only be delivered for a claimed
    // prompt.
    await machine.claimed("p1");
    expect(broker.rememberEnablePromptDecision.mock.calls).toEqual([[{ enabled }]]);
    if (outcome === "ceremony") {
      await machine.asks(2);
      expect(broker.executePrompt).toHaveBeenCalledOnce();
      return;
    }
    // Starts listening before the answer is awaited, since the connection may close right behind
    // it.
    const closed = closing(machine.socket);
    expect(await machine.answered()).toMatchObject({ promptId: "p1", failureReason: outcome });
    expect(broker.executePrompt).not.toHaveBeenCalled();
    // A saved refusal ends the connection.
    if (!isSaveBroken) expect(await closed).toBe("1000 passkey broker target changed");
  },
);

test("the question about using passkeys is withdrawn with its prompt, and no answer is saved", async () => {
  const machine = await connect(null);
  machine.announce("p1");
  await machine.asks();
  machine.announce(null);
  await vi.waitFor(() => expect(broker.asked[0]!.signal.aborted).toBe(true));
  // This yes comes after its prompt is gone, so it must be dropped. That p2 raises a second
  // question shows that nothing was remembered.
  broker.asked[0]!.answer(true);
  machine.announce("p2");
  await machine.asks(2);
  expect(broker.rememberEnablePromptDecision).not.toHaveBeenCalled();
});

test("a prompt that takes too long times out, and its late answer is ignored", async () => {
  const machine = await connect();
  machine.announce("p1");
  await machine.claimed("p1", { expiresInMs: 1 });
  expect(await machine.answered()).toEqual({ promptId: "p1", credentialJson: null, failureReason: "timeout" });
  expect(broker.asked[0]!.signal.aborted).toBe(true);
  broker.asked[0]!.answer({ status: "ok", credentialJson: "{1}" });
  machine.announce("p2");
  // The next frame is p2's claim. A second answer for p1 would arrive here first and fail the
  // check.
  await machine.claimed("p2");
});

test("a lost connection ends the active prompt and is restored, until the page leaves the machine", async () => {
  const machine = await connect();
  machine.announce("p1");
  await machine.claimed("p1");
  await machine.asks();
  const again = daemon.admit(READY, CHALLENGE);
  machine.socket.terminate();
  await vi.waitFor(() => expect(broker.asked[0]!.signal.aborted).toBe(true));
  // The prompt ended with its connection, so this result must not show up on the new one, where
  // the first frame has to be the subscription.
  broker.asked[0]!.answer({ status: "ok", credentialJson: "{1}" });

  const { receive, send, socket } = await again;
  expect(await receive()).toMatchObject({ type: "browser_webauthn_subscribe" });
  send({ type: "browser_webauthn_available", prompt: { id: "p2", createdAt } });
  expect(await receive()).toMatchObject({ type: "browser_webauthn_claim", promptId: "p2" });
  const closed = closing(socket);
  broker.setTarget(null);
  expect(await closed).toBe("1000 passkey broker target changed");
});

test("a late grant for the previous machine doesn't disturb the next one", async () => {
  broker = createBroker();
  const grant = Promise.withResolvers<never>();
  // Only the first grant is held back; the second machine gets a real one from the daemon.
  broker.issueGrant.mockReturnValueOnce(grant.promise);
  const first = daemon.accept();
  broker.setTarget(target);
  const late = await first;
  expect(await late.receive()).toEqual({
    type: "control_auth_init",
    version: 1,
    capabilities: ["tty_session_id_attach_or_create", "control_auth_ed25519_v2"],
    browserChannel: "passkey",
  });
  late.send(CHALLENGE);
  await vi.waitFor(() => expect(broker.issueGrant).toHaveBeenCalled());
  const next = daemon.admit(READY, { ...CHALLENGE, instanceId: "i2" });
  broker.setTarget(other);
  // The first channel is already closed, so the failure must neither end the second one nor cause
  // a third connection.
  grant.reject(new Error("too late") as never);
  expect(await (await next).receive()).toMatchObject({ type: "browser_webauthn_subscribe" });
  expect(broker.sockets).toHaveLength(2);
});

test.each([
  ["gives no answer", "tried again", new Error("Convex request timed out after 15000ms."), 2],
  ["refuses", "given up", createServiceRefusal("Not yours."), 1],
  ["wants a newer client", "given up", new UpgradeRequiredError(), 1],
])("if the service is asked for a grant and %s, the machine is %s", async (_answer, _end, failure, count) => {
  // Fakes `setTimeout` alone, so the sockets keep working while the test skips the reconnect
  // delay.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  broker = createBroker();
  broker.issueGrant.mockRejectedValueOnce(failure);
  const first = daemon.accept();
  broker.setTarget(target);
  const { send, socket } = await first;
  const closed = closing(socket);
  send(CHALLENGE);
  // The machine sees the same close in all three cases. They differ only in whether the broker
  // plans another try.
  expect(await closed).toBe("1008 passkey broker authorization failed");
  vi.advanceTimersByTime(1_000);
  // The retry is due after exactly 1,000 ms, which gives the first socket plus one more. After a
  // refusal no timer is set, and the count stays 1.
  expect(broker.sockets).toHaveLength(count);
});

test.each([
  ["no JSON object", [], "1002 invalid passkey broker message"],
  [
    "an announcement without a prompt",
    { type: "browser_webauthn_available" },
    "1002 invalid passkey availability message",
  ],
  [
    "an announcement without a date",
    { type: "browser_webauthn_available", prompt: { id: "p", createdAt: "soon" } },
    "1002 invalid passkey availability message",
  ],
  ["a prompt that nobody claimed", { type: "browser_webauthn_claimed" }, "1002 invalid passkey claim message"],
  ["a second ready message", { type: "control_ready", ...READY }, "1008 passkey broker unavailable"],
  ["a second challenge", CHALLENGE, "1008 passkey broker authorization failed"],
])("a machine that sends %s is given up until the next refresh", async (_name, frame, reason) => {
  const machine = await connect();
  const closed = closing(machine.socket);
  machine.send(frame);
  expect(await closed).toBe(reason);
  const again = daemon.accept();
  // Such an ending isn't remembered against the machine, so one refresh is enough to connect
  // again.
  broker.refresh();
  await again;
  expect(broker.sockets).toHaveLength(2);
});

// The time must be a whole number within a range: 0, 1.5 and 120,001 are turned down, while the
// 60,000 that `claimed` sends by default is accepted.
test.each([
  ["another claim's id", { requestId: "r" }],
  ["another prompt", { prompt: { id: "p2", origin: "https://shop.example", operation: "get", optionsJson: "{}" } }],
  [
    "an unknown operation",
    { prompt: { id: "p1", origin: "https://shop.example", operation: "steal", optionsJson: "{}" } },
  ],
  ["no time", { expiresInMs: 0 }],
  ["too much time", { expiresInMs: 120_001 }],
  ["a fractional time", { expiresInMs: 1.5 }],
])("a claim that is answered with %s doesn't reach the person", async (_name, change) => {
  const machine = await connect();
  const closed = closing(machine.socket);
  machine.announce("p1");
  await machine.claimed("p1", change);
  expect(await closed).toBe("1002 invalid passkey claim message");
  expect(broker.executePrompt).not.toHaveBeenCalled();
});

test("a daemon without passkeys is tried again only after another machine was selected", async () => {
  broker = createBroker();
  // The handshake succeeds, but the ready message lacks `browserPasskeyBroker`, so the broker
  // marks this target as unsupported.
  const admitted = daemon.admit({}, CHALLENGE);
  broker.setTarget(target);
  expect(await closing((await admitted).socket)).toBe("1008 passkey broker unavailable");
  broker.refresh();
  // A copy with equal values counts as the same target, so the mark stays and no socket is opened.
  broker.setTarget({ ...target });
  expect(broker.sockets).toHaveLength(1);
  broker.setTarget(other);
  broker.setTarget(target);
  // Each real change of target clears the mark: one socket from the start, one for `other` and one
  // for the return to `target`.
  expect(broker.sockets).toHaveLength(3);
});

test("doesn't connect while passkeys are off, to an invalid machine, or after it was disposed", () => {
  broker = createBroker(false);
  broker.setTarget(target);
  // Changing the setting connects nothing by itself; the broker looks at it again only on a
  // refresh or a new target.
  broker.state.choice = true;
  const impossible = { ...target, providerInstanceId: "a.b" };
  expect(() => broker.setTarget(impossible)).toThrow("Managed daemon provider instance ID is invalid.");
  // The failed call has already dropped the earlier target, so this refresh has nothing to connect
  // to, although passkeys are now on.
  broker.refresh();
  broker.dispose();
  broker.setTarget(target);
  expect(broker.sockets).toEqual([]);
});
