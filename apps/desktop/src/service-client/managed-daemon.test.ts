/*
 * Tests resolving, granting and recovering through a real control plane client on top of a fake
 * backend. The backend's functions are mocks, so the tests can compare the exact requests and
 * script a row of recovery answers. Time is faked, which lets waits of minutes pass at once and
 * lets polling be checked to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDesktopControlPlaneClient } from "./control-plane-client.ts";
import { resolveDesktopManagedDaemonConnectInfo } from "./managed-daemon-connect-info.ts";
import { fakeAccessToken, fakeAuthStorage, fakeBackend } from "./testing.ts";

const RECOVER = "managedDaemonTickets:recoverForInstanceForViewer";
/**
 * The region isn't needed for the address, but has to arrive in the resolved target like the other
 * members.
 */
const target = { instanceId: "i1", provider: "e2b", providerInstanceId: "box-1", region: "eu" };
const running = { ok: true, status: "running", instanceId: "i1", providerInstanceId: "box-1" };
const waking = { ok: true, status: "waking" };

beforeEach(() => {
  // Recovery measures its deadline with performance.now and waits with timers, so both have to
  // follow the fake clock.
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A client of a backend that knows one machine and gives these answers to recoveries. The last one is repeated. */
function begin(answers: unknown[] = [], targetAnswer: object | null = { ...target, grantScope: "viewer" }) {
  const recover = vi.fn((_request: object) => (answers.length > 1 ? answers.shift() : answers[0]));
  const getTarget = vi.fn((_request: object) => targetAnswer);
  const { connect, events } = fakeBackend({
    [RECOVER]: recover,
    "managedDaemonControlGrants:getTargetForViewer": getTarget,
  });
  const { storage } = fakeAuthStorage({ __convexAuthJWT_httpbase: fakeAccessToken("anna|1") });
  const env = { VITE_CONVEX_URL: "http://base" };
  const controlPlaneClient = createDesktopControlPlaneClient({ connect, desktopAuthStorage: storage, env });
  return { controlPlaneClient, events, getTarget, recover };
}

test("connect information has the machine's address and asks for grants in its scope", async () => {
  const { controlPlaneClient, events, getTarget, recover } = begin([running]);
  const wakeSource = "desktop_workbench_open";
  // The spaces around the id are deliberate: they must be gone in the request that the next line
  // checks.
  const info = await resolveDesktopManagedDaemonConnectInfo({ controlPlaneClient, instanceId: " i1 ", wakeSource });
  expect(getTarget).toHaveBeenCalledWith({ instanceId: "i1" });
  expect(info).toMatchObject({ provider: "e2b", wsUrl: "wss://32123-box-1.ports.example/ws" });
  // Strict equality also shows that grantScope has been taken off the target.
  expect(info.target).toEqual(target);

  const request = { ...target, audience: "exec", challenge: "c", requestId: "r" } as const;
  await info.issueGrant(request);
  expect(events.at(-1)).toBe("1: mutation managedDaemonControlGrants:issueForViewer");

  await info.recover({ requestId: "r1", allowWake: true });
  await info.recover({ requestId: "r2", allowWake: false });
  const expected = { expectedProvider: "e2b", expectedProviderInstanceId: "box-1" };
  // The second request has no wakeSource, since a reason for waking is sent only if waking is
  // allowed.
  expect(recover.mock.calls).toEqual([
    [{ instanceId: "i1", intent: "proxy", requestId: "r1", allowWake: true, wakeSource, ...expected }],
    [{ instanceId: "i1", intent: "proxy", requestId: "r2", allowWake: false, ...expected }],
  ]);
});

test.each([
  ["team_template_checkout", "1: mutation managedDaemonControlGrants:issueForTeamTemplateCheckoutViewer"],
  [undefined, "Invalid managed daemon grant scope."],
])("requests a grant in the machine's scope, or refuses an unknown scope: %s", async (grantScope, outcome) => {
  const { controlPlaneClient, events } = begin([], { ...target, grantScope });
  // Resolving succeeds even with an undefined scope; the refusal comes only from issueGrant below.
  const info = await resolveDesktopManagedDaemonConnectInfo({ controlPlaneClient, instanceId: "i1" });
  const request = { ...target, audience: "exec", challenge: "c", requestId: "r" } as const;
  // Turns success and failure into one text each, so a single table column can hold either
  // outcome.
  expect(
    await info.issueGrant(request).then(
      () => events.at(-1),
      (error) => error.message,
    ),
  ).toBe(outcome);
});

test("a machine that the backend doesn't know is unavailable", async () => {
  const { controlPlaneClient } = begin([], null);
  await expect(resolveDesktopManagedDaemonConnectInfo({ controlPlaneClient, instanceId: "i1" })).rejects.toThrow(
    "This box is unavailable.",
  );
});

const unreachable = "This box could not be reached.";
// Which text is shown depends on the answer: message counts only with the not-ready code, detail
// only without it, and a fixed sentence fills in if the right one is missing. Texts are trimmed,
// and 9,999 characters are cut to 2,000 plus an ellipsis. A running machine with another id is a
// failure too, since the target no longer describes it.
test.each([
  [{ ok: false, code: "managed_daemon_not_ready", message: " Soon. " }, "Soon."],
  [{ ok: false, detail: "x".repeat(9_999) }, `${"x".repeat(2_000)}…`],
  [{ ok: false, code: "managed_daemon_not_ready", detail: "Ignored." }, "This box is not ready yet."],
  [{ ok: false, code: "other", message: "Ignored." }, unreachable],
  [{ ...running, providerInstanceId: "box-2", detail: " Replaced. " }, "Replaced."],
  [{ ...running, instanceId: "i2" }, unreachable],
  [{ ok: true, status: "stopped" }, unreachable],
  [null, unreachable],
])("a recovery answered with %j fails", async (answer, message) => {
  const { controlPlaneClient } = begin([answer]);
  const recovery = controlPlaneClient.recoverManagedDaemonControlTarget({ target, allowWake: true, requestId: "r" });
  await expect(recovery).rejects.toThrow(message);
});

// Numbers are rounded and raised to at least zero, so 2.6 gives 3 and -5 gives 0. Anything that
// isn't a finite number, even the text "1500", gives the default of 1000.
test.each([
  [2.6, 3],
  [-5, 0],
  ["1500", 1000],
  [Number.NaN, 1000],
  [undefined, 1000],
  // Longer than a timer can run.
  [3_000_000_000, 3_000_000_000],
])("a waking machine is polled after the delay that it names, if valid: %s ms", async (retryAfterMs, waitMs) => {
  const { controlPlaneClient, recover } = begin([{ ...waking, retryAfterMs }, running]);
  const recovery = controlPlaneClient.recoverManagedDaemonControlTarget({ target, allowWake: true, requestId: "r" });
  // Stops one millisecond before the poll is due. With a delay of 0 there is no such moment, so
  // the second request has been made already.
  await vi.advanceTimersByTimeAsync(Math.max(0, waitMs - 1));
  expect(recover).toHaveBeenCalledTimes(waitMs === 0 ? 2 : 1);
  await vi.advanceTimersByTimeAsync(1);
  await recovery;
  expect(recover).toHaveBeenCalledTimes(2);
});

test("gives up on a machine that is still waking after five minutes", async () => {
  const { controlPlaneClient, recover } = begin([{ ...waking, retryAfterMs: 60_000 }]);
  const recovery = controlPlaneClient.recoverManagedDaemonControlTarget({ target, allowWake: true, requestId: "r" });
  // Handles the rejection before time moves on; otherwise it would happen during the advance with
  // nobody listening.
  const outcome = recovery.catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(await outcome).toBe("Managed daemon stayed in waking state too long.");
  // Requests go out at minutes 0, 1, 2, 3, 4 and 5. The deadline is checked after an answer, so
  // the sixth is still sent and then ends the loop.
  expect(recover).toHaveBeenCalledTimes(6);
});
