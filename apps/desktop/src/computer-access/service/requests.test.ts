/*
 * Drives the computer access service from outside: a test lists requests as the service would,
 * answers the cards that open, ends the fake runs, and then checks which calls went out and what
 * the person saw. `calls` records each call with its name, and `callsOf` picks those of one name.
 * Most steps finish asynchronously, so a test waits for the effect of one step before it takes the
 * next. To reach a moment in the middle of a claim, some tests answer it with a promise that they
 * resolve later.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { getRequest, NOTES, runRequest, setUpService } from "./testing.ts";
import { uploadOutput } from "./upload-output.ts";

const STOPPED = { outcome: "stopped", result: null, failureReason: null };
const RAN = { outcome: "completed", result: { kind: "run", exitCode: 0, outputStorageId: null }, failureReason: null };

/**
 * Waits until exactly one card is open. It relies on an answered card leaving `cards`; that way, a
 * second call waits for the next card instead of returning the old one.
 */
async function openCard({ cards }: ReturnType<typeof setUpService>) {
  return vi.waitFor(() => {
    expect(cards).toHaveLength(1);
    return cards[0]!;
  });
}

test("a command runs as the card showed it, once the person has allowed it", async () => {
  const computer = setUpService();
  const { calls, executor, runs, shown } = computer;
  await computer.start();
  const request = runRequest("r1");
  computer.list([request]);
  const card = await openCard(computer);
  expect(card.asked).toMatchObject({ request, inspection: null, email: "mira@example", alwaysAllowConfirmed: false });
  expect(shown).toMatchObject([{ title: "Zoom the chart", body: "Wants to run: git pull", isOpen: true }]);
  // Compares the whole list, so nothing is claimed before the person has answered.
  expect(calls).toEqual([["acknowledge", { requestId: "r1", needsApproval: true }]]);

  card.answer({ action: "run" });
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  expect(executor.run.mock.calls).toEqual([[request.payload]]);
  runs[0]!.end();
  await vi.waitFor(() => expect(computer.callsOf("complete")).toEqual([{ requestId: "r1", ...RAN }]));
  expect(computer.callsOf("claim")).toEqual([{ requestId: "r1", approvedBy: "click" }]);
  // The only notification is still the one that asked, now closed. A completed request that was
  // approved with a click adds none, because `describeEnd` returns null for it.
  expect(shown).toMatchObject([{ isOpen: false }]);
});

test("a copy is inspected before anyone is asked, and what was inspected is copied", async () => {
  const computer = setUpService();
  await computer.start();
  computer.list([getRequest("r1")]);
  const card = await openCard(computer);
  expect(card.asked.inspection).toEqual(NOTES);
  // Removes the three fields that `reportInspection` leaves out. The comparison below is exact, so
  // it would fail if the real path were sent to the service.
  const { name: _, realPath: __, status: ___, ...inspection } = NOTES;
  expect(computer.callsOf("reportCopyInspection")).toEqual([{ requestId: "r1", inspection }]);
  card.answer({ action: "copy" });
  await vi.waitFor(() => expect(computer.callsOf("complete")).toHaveLength(1));
  // The copy gets the inspected item itself, not the path from the request, so the path isn't
  // looked up a second time here.
  expect(computer.files.copy).toHaveBeenCalledWith({ inspection: NOTES, signal: expect.any(AbortSignal) });
});

test("a copy fails when the service changes the path after the inspection", async () => {
  const computer = setUpService();
  await computer.start();
  const other = getRequest("r2", { payload: { path: "~/keys", reason: "To read" } });
  // Both requests must be pending before the path changes: r2 has then been taken in with its
  // first payload and waits behind the card of r1.
  computer.list([runRequest("r1"), getRequest("r2")]);
  await vi.waitFor(() => expect(computer.service.getMenuState().pendingCount).toBe(2));
  computer.list([other]);
  const card = await vi.waitFor(() => {
    expect(computer.cards[0]?.asked.request.requestId).toBe("r2");
    return computer.cards[0]!;
  });
  // The card still shows the path that was inspected.
  expect(card.asked.request.payload).toMatchObject({ path: "~/notes" });
  // The approved payload still says `~/notes`, so the claimed one differs and `execute` reports
  // the mismatch before it gets to the copy.
  card.answer({ action: "copy" });
  await vi.waitFor(() =>
    expect(computer.callsOf("complete")).toMatchObject([{ requestId: "r2", failureReason: "payload_mismatch" }]),
  );
});

test("requests that can't be shown on a card are refused with the reason", async () => {
  const computer = setUpService();
  const { inspect } = computer.files;
  // The two prepared results are used up in the order of the inspections: r1 gets the blocked path
  // and r2 the EPERM error. r3 is a command and isn't inspected.
  inspect.mockResolvedValueOnce({ status: "blocked_path" } as never);
  inspect.mockRejectedValueOnce(Object.assign(new Error("No."), { code: "EPERM" }));
  await computer.start();
  const halfCharacter = { ...runRequest("r3").payload, command: "echo \ud800" };
  computer.list([getRequest("r1"), getRequest("r2"), runRequest("r3", { payload: halfCharacter })]);
  await vi.waitFor(() => expect(computer.callsOf("deny")).toHaveLength(3));
  // The order of the refusals doesn't matter. Together with the length of 3 above, this means
  // exactly these three.
  expect(computer.callsOf("deny")).toEqual(
    expect.arrayContaining([
      { requestId: "r1", reason: "blocked_path" },
      { requestId: "r2", reason: "failed", failureReason: "read_denied" },
      { requestId: "r3", reason: "failed", failureReason: "read_failed" },
    ]),
  );
  expect(computer.cards).toEqual([]);
});

// The second row has the same values as the approved payload and differs only in the order of its
// keys, which is enough for the comparison of JSON text to fail. In the third row,
// `JSON.stringify` returns undefined.
test.each([
  ["another command", { command: "rm -rf ~", cwd: null, timeoutMs: 30_000, reason: "To be up to date" }],
  ["the fields in another order", { cwd: null, command: "git pull", timeoutMs: 30_000, reason: "To be up to date" }],
  ["no payload", undefined],
])("nothing runs when the claim returns %s", async (_what, payload) => {
  const computer = setUpService();
  computer.answers.claim = () => ({ ok: true, payload });
  await computer.start();
  computer.list([runRequest("r1")]);
  const card = await openCard(computer);
  // The card showed another payload, even if the service now lists this one.
  if (payload) computer.list([runRequest("r1", { payload })]);
  card.answer({ action: "run" });
  await vi.waitFor(() => expect(computer.callsOf("complete")).toHaveLength(1));
  const failure = { outcome: "failed", result: null, failureReason: "payload_mismatch" };
  expect(computer.callsOf("complete")).toEqual([{ requestId: "r1", ...failure }]);
  expect(computer.executor.run).not.toHaveBeenCalled();
});

test("a command that is approved twice runs only once", async () => {
  const computer = setUpService();
  const phone = { pairingId: "p1", name: "Pocket" };
  await computer.allowlist.setPairedPhone({ userId: "mira", pairingId: "p1", now: 1 });
  // Holds the claim of the click open, so that the approval from the phone arrives while the first
  // one is still being processed.
  const claim = Promise.withResolvers<object>();
  computer.answers.claim = () => claim.promise;
  await computer.start();
  computer.list([runRequest("r1")], { phone });
  (await openCard(computer)).answer({ action: "run" });
  const approved = runRequest("r1", { phoneApprovedAt: 5, phoneApprovedPairingId: "p1" });
  computer.list([approved], { phone });
  await vi.waitFor(() => expect(computer.callsOf("claim")).toHaveLength(1));
  // The phone approval is listed three times: before the claim is sure to have gone out, while it
  // waits for its answer, and while the command runs. None of them may lead to another claim.
  computer.list([approved], { phone });
  claim.resolve({ ok: true, payload: approved.payload });
  await vi.waitFor(() => expect(computer.runs).toHaveLength(1));
  computer.list([approved], { phone });
  computer.runs[0]!.end();
  await vi.waitFor(() => expect(computer.callsOf("complete")).toHaveLength(1));
  expect(computer.callsOf("claim")).toEqual([{ requestId: "r1", approvedBy: "click" }]);

  // The service still lists the request and lets it be claimed again, but the command must not run again.
  await computer.service.reconnect();
  // After the reconnect, the request gets a card and a claim like a new one. Only the set of
  // claimed ids in `createRequestRuns` keeps the command from running, so that set has to outlast
  // a reconnect.
  computer.list([runRequest("r1")]);
  (await openCard(computer)).answer({ action: "run" });
  await vi.waitFor(() => expect(computer.callsOf("claim")).toHaveLength(2));
  await computer.service.setPaused(true);
  expect(computer.runs).toHaveLength(1);
});

test("a change of accounts stops copies, but not commands", async () => {
  const computer = setUpService();
  const stopped: string[] = [];
  // This copy settles only when its signal is aborted, so the test can tell whether the reconnect
  // stopped it.
  computer.files.copy.mockImplementationOnce(
    ({ signal }) =>
      new Promise((resolve) => {
        signal.onabort = () => {
          stopped.push("copy");
          resolve(STOPPED as never);
        };
      }),
  );
  await computer.start();
  for (const request of [getRequest("r1"), runRequest("r2")]) {
    computer.list([request]);
    (await openCard(computer)).answer({ action: "run" });
    await vi.waitFor(() => expect(computer.callsOf("claim").at(-1)?.requestId).toBe(request.requestId));
  }
  // Only the command shows up in `runs`. It must have started before the reconnect, or the test
  // wouldn't show that a running command goes on.
  await vi.waitFor(() => expect(computer.runs).toHaveLength(1));
  await computer.service.reconnect();
  expect(stopped).toEqual(["copy"]);
  computer.runs[0]!.end();
  // The stopped copy may be reported as well, so this looks for the result of the command among
  // the completions. Its outcome is "completed" although the accounts changed in between.
  await vi.waitFor(() => expect(computer.callsOf("complete")).toContainEqual({ requestId: "r2", ...RAN }));
});

test.each(["pause", "turn-off", "quit"])(
  "a %s during a claim keeps the command from running, and the agent is told",
  async (how) => {
    const computer = setUpService();
    const claim = Promise.withResolvers<object>();
    computer.answers.claim = () => claim.promise;
    await computer.start();
    const request = runRequest("r1");
    computer.list([request]);
    (await openCard(computer)).answer({ action: "run" });
    // The claim must be on its way before the pause. Otherwise the request would end without a
    // claim, and the `isLive` check after it wouldn't be tested.
    await vi.waitFor(() => expect(computer.callsOf("claim")).toHaveLength(1));
    if (how === "quit") computer.service.stop();
    else await (how === "pause" ? computer.service.setPaused(true) : computer.service.turnOff());
    // The service agrees only now, when the request is no longer live. `execute` therefore sends
    // the stopped result instead of starting the command, so that the agent doesn't wait forever.
    claim.resolve({ ok: true, payload: request.payload });
    await vi.waitFor(() => expect(computer.callsOf("complete")).toEqual([{ requestId: "r1", ...STOPPED }]));
    expect(computer.executor.run).not.toHaveBeenCalled();
  },
);

test("an error in the client is reported to the agent, and the request no longer shows as running", async () => {
  const computer = setUpService();
  // The copy fails with a rejected promise, while the command throws at once, before it is
  // registered as running. `perform` has to turn both into a failed completion.
  computer.files.copy.mockRejectedValueOnce(new Error("No."));
  computer.executor.run.mockImplementationOnce(() => {
    throw new Error("No.");
  });
  await computer.start();
  for (const request of [getRequest("r1"), runRequest("r2")]) {
    computer.list([request]);
    (await openCard(computer)).answer({ action: "run" });
    await vi.waitFor(() => expect(computer.callsOf("complete").at(-1)?.requestId).toBe(request.requestId));
  }
  computer.list([runRequest("r3")]);
  // Here the card itself fails, before any claim. The request is therefore refused with `deny`
  // rather than reported with `complete`.
  (await openCard(computer)).answer({ action: "failed" });
  const failure = { reason: "failed", failureReason: "read_failed" };
  await vi.waitFor(() => expect(computer.callsOf("deny")).toEqual([{ requestId: "r3", ...failure }]));
  expect(computer.callsOf("complete")).toEqual([
    { requestId: "r1", outcome: "failed", result: null, failureReason: "read_failed" },
    { requestId: "r2", outcome: "failed", result: null, failureReason: "spawn_failed" },
  ]);
  expect(computer.service.getMenuState()).toEqual({ status: "on", pendingCount: 0, running: [] });
});

test("after a refused claim, the card opens again or a notification says that the request has ended", async () => {
  const computer = setUpService();
  // Each claim takes the next code: the first asks for a new approval, the second says that the
  // request is over.
  const codes = ["needs_approval", "expired"];
  computer.answers.claim = () => ({ ok: false, code: codes.shift() });
  await computer.start();
  computer.list([runRequest("r1")]);
  (await openCard(computer)).answer({ action: "run" });
  // The same request is answered a second time, on the card that opens again after
  // "needs_approval".
  (await openCard(computer)).answer({ action: "run" });
  const body = "The request from tidewatch ended before it could run.";
  await vi.waitFor(() => expect(computer.shown.at(-1)).toMatchObject({ title: "Computer access", body }));
  expect(computer.executor.run).not.toHaveBeenCalled();
});

test("when a claim gets no answer, the card opens again, and the agent gets a result in any case", async () => {
  const computer = setUpService();
  // A claim that rejects ends as a null reply in `execute`, which then returns "unclear" and,
  // after a click, shows the message about the connection.
  const lose = () => Promise.reject(new Error("Timed out."));
  const bodies = () => computer.shown.map(({ body }) => body);
  await computer.start();
  computer.answers.claim = lose;
  computer.list([runRequest("r1"), runRequest("r2")]);
  (await openCard(computer)).answer({ action: "run" });
  await vi.waitFor(() =>
    expect(bodies()).toContain("The connection failed before the request from tidewatch could run."),
  );
  // This card belongs to r2, as the unclear r1 went behind it. Once r2 is denied, r1 is the next
  // to open.
  (await openCard(computer)).answer({ action: "deny" });
  const again = await openCard(computer);
  expect(again.asked.request.requestId).toBe("r1");

  // The first claim did reach the service, which therefore refuses the second one.
  computer.answers.claim = () => ({ ok: false, code: "ended" });
  again.answer({ action: "run" });
  // A refusal after an unclear claim still needs a result: the first claim may have succeeded, and
  // the agent would then wait for a command that never ran.
  await vi.waitFor(() => expect(computer.callsOf("complete")).toEqual([{ requestId: "r1", ...STOPPED }]));

  computer.answers.claim = lose;
  computer.list([runRequest("r3")]);
  (await openCard(computer)).answer({ action: "run" });
  // Waits until the lost claim has brought the card back. Only then does the empty list below test
  // a request that is dropped after an unclear claim.
  await openCard(computer);
  computer.list([]);
  await vi.waitFor(() => expect(computer.callsOf("complete").at(-1)).toEqual({ requestId: "r3", ...STOPPED }));
  expect(computer.cards).toEqual([]);
});

test("cards open one after the other, and close when their request ends", async () => {
  const computer = setUpService();
  await computer.start();
  const requests = ["r1", "r2", "r3"].map((requestId) => runRequest(requestId));
  computer.list(requests);
  const first = await openCard(computer);
  // Counts only the requests behind the open card: 3 listed minus 1 open gives 2. `pendingCount`
  // includes the open one and stays at 3.
  await vi.waitFor(() => expect(computer.windows.setQueuedCount).toHaveBeenLastCalledWith(2));
  expect(computer.service.getMenuState().pendingCount).toBe(3);
  computer.list(requests.slice(1));
  await vi.waitFor(() => expect(computer.cards[0]?.asked.request.requestId).toBe("r2"));
  // The first card closes through its signal, as the service no longer lists r1. Nothing is
  // denied, because the request has already ended there.
  expect(first.asked.signal.aborted).toBe(true);
  expect(computer.callsOf("deny")).toEqual([]);
  // Closing a card without a choice counts as a denial, so r2 appears below with the same reason
  // as r3.
  computer.cards[0]!.answer({ action: "dismissed" });
  await vi.waitFor(() => expect(computer.cards[0]?.asked.request.requestId).toBe("r3"));
  computer.cards[0]!.answer({ action: "turn_off_forgebay" });
  await vi.waitFor(() => expect(computer.callsOf("setSetting")).toHaveLength(1));
  expect(computer.callsOf("setSetting")).toEqual([{ scope: "forgebay", id: "forgebay-1", choice: "off" }]);
  expect(computer.callsOf("deny")).toEqual([
    { requestId: "r2", reason: "denied" },
    { requestId: "r3", reason: "denied" },
  ]);
});

test("while the screen is locked, requests are refused unless the paired phone can approve them", async () => {
  const computer = setUpService();
  const phone = { pairingId: "p1", name: "Pocket" };
  const approve = (pairingId: string, phoneApprovedAt: number) =>
    runRequest("r2", { phoneApprovedAt, phoneApprovedPairingId: pairingId });
  await computer.start();
  computer.setLocked(true);
  computer.list([runRequest("r1")], { phone });
  // The service lists the phone, but it isn't paired in the allowlist of this computer yet, so it
  // can't approve anything. The request is refused at once, without an acknowledgement.
  await vi.waitFor(() => expect(computer.calls).toEqual([["deny", { requestId: "r1", reason: "away" }]]));

  await computer.allowlist.setPairedPhone({ userId: "mira", pairingId: "p1", now: 1 });
  computer.list([runRequest("r2")], { phone });
  await vi.waitFor(() => expect(computer.callsOf("acknowledge")).toEqual([{ requestId: "r2", needsApproval: true }]));
  // This approval names the pairing p0, while p1 is paired here. It is logged and ignored, and the
  // request goes on waiting for the right phone.
  computer.list([approve("p0", 5)], { phone });
  await vi.waitFor(() => expect(computer.log.mock.lastCall?.[0]).toContain("phone_approval_ignored request_id=r2"));
  computer.list([approve("p1", 6)], { phone });
  await vi.waitFor(() => expect(computer.runs).toHaveLength(1));
  computer.runs[0]!.end();
  const body = "Ran git pull from tidewatch, approved on your phone.";
  // The match covers the whole list, so this is the only notification: nothing was shown while the
  // request waited behind the locked screen.
  await vi.waitFor(() => expect(computer.shown).toMatchObject([{ body }]));
  expect(computer.callsOf("claim")).toEqual([{ requestId: "r2", approvedBy: "phone" }]);

  computer.list([runRequest("r3")], { phone });
  await vi.waitFor(() => expect(computer.callsOf("acknowledge")).toHaveLength(2));
  expect(computer.cards).toEqual([]);
  // Unlocks again with each attempt, so it doesn't matter if the first one comes before r3 has
  // begun to wait for the phone.
  await vi.waitFor(() => {
    computer.setLocked(false);
    expect(computer.cards).toHaveLength(1);
  });
});

/**
 * What the service reports when it has "always allow" on record. Without a matching entry on this
 * computer, a request with this setting still opens a card.
 */
const always = { level: "always", source: "forgebay", endsAt: null, standingAccessAllowed: true };

test("what the person always allows here runs without asking, and nothing else does", async () => {
  const computer = setUpService();
  await computer.start();
  // The service alone can't allow anything.
  computer.list([runRequest("r1", { setting: always })]);
  const card = await openCard(computer);
  card.answer({ action: "allow_always", scope: "forgebay", duration: "until_off" });
  await vi.waitFor(() => expect(computer.runs).toHaveLength(1));
  // The service already lists this level, so it isn't told again. In the test about three hours,
  // the same answer does send a setting.
  expect(computer.callsOf("setSetting")).toEqual([]);

  // With the screen locked, r2 can run only through the stored permission. r3 has the same setting
  // but comes from another instance, so it is refused as "away".
  computer.setLocked(true);
  const other = runRequest("r3", { setting: always, sourceInstanceId: "forgebay-2" });
  computer.list([runRequest("r2", { setting: always }), other]);
  await vi.waitFor(() => expect(computer.callsOf("claim")).toHaveLength(2));
  expect(computer.callsOf("claim")[1]).toEqual({ requestId: "r2", approvedBy: "always_allow" });
  expect(computer.callsOf("acknowledge")[1]).toEqual({ requestId: "r2", needsApproval: false });
  await vi.waitFor(() => expect(computer.callsOf("deny")).toEqual([{ requestId: "r3", reason: "away" }]));

  const entry = { scope: "forgebay", id: "forgebay-1", name: "tidewatch", templateBox: false, endsAt: null } as const;
  expect((await computer.service.getSettingsState()).alwaysAllow).toEqual([entry]);
  await computer.service.removeAlwaysAllow(entry);
  // Removing the entry also sets the service back to "ask", so both sides agree again.
  expect(computer.callsOf("setSetting")).toEqual([{ scope: "forgebay", id: "forgebay-1", choice: "ask" }]);
  expect(await computer.service.getAlwaysAllowCount()).toBe(0);
});

test("a permission for three hours also covers the requests that wait behind the card", async () => {
  const computer = setUpService();
  await computer.start();
  computer.list([runRequest("r1"), runRequest("r2"), runRequest("r3", { sourceInstanceId: "forgebay-2" })]);
  // All three must be waiting before the answer, since the test is about requests that were
  // already there when the permission was given.
  await vi.waitFor(() => expect(computer.service.getMenuState().pendingCount).toBe(3));
  const before = Date.now();
  (await openCard(computer)).answer({ action: "allow_always", scope: "forgebay", duration: "3h" });
  // The next card is that of r3: r2 comes from the same instance as r1 and runs without a card,
  // while r3 comes from another one.
  expect((await openCard(computer)).asked.request.requestId).toBe("r3");
  expect(computer.callsOf("claim")).toEqual([
    { requestId: "r1", approvedBy: "click" },
    { requestId: "r2", approvedBy: "always_allow" },
  ]);
  expect(computer.callsOf("setSetting")).toEqual([{ scope: "forgebay", id: "forgebay-1", choice: "always_3h" }]);
  const [entry] = (await computer.service.getSettingsState()).alwaysAllow;
  // Three hours are 3 × 60 × 60 × 1,000 = 10,800,000 ms. The end was computed between `before` and
  // now, so it is at least that long after the former and at most that long after the latter.
  expect(entry!.endsAt! - before).toBeGreaterThanOrEqual(10_800_000);
  expect(entry!.endsAt! - Date.now()).toBeLessThanOrEqual(10_800_000);
});

test("a command that runs for a second is shown, and one click stops it", async () => {
  // Only these two timers are faked, so `Date` and the rest keep working as usual. The callback
  // below restores them even if the test fails before it gets to do so itself.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const computer = setUpService();
  await computer.start();
  computer.list([runRequest("r1"), runRequest("r2")]);
  (await openCard(computer)).answer({ action: "run" });
  (await openCard(computer)).answer({ action: "run" });
  await vi.waitFor(() => expect(computer.runs).toHaveLength(2));
  // Matches the delay of one second after which `createRunningRequests` shows a notification and
  // lists the request in the menu.
  await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
  const label = "Running git pull from tidewatch";
  const running = [
    { requestId: "r1", label },
    { requestId: "r2", label },
  ];
  expect(computer.service.getMenuState().running).toEqual(running);
  const notice = computer.shown.find(({ body }) => body === label)!;
  notice.onClick!();
  expect(computer.openThread).toHaveBeenCalledWith({ alias: "tidewatch", clientThreadId: "thread-1" });
  // Tries both ways to stop a command: the button of the notification for one, and the call by id
  // for the other.
  notice.onStop!();
  computer.service.stopRequest("r2");
  await vi.waitFor(() => expect(computer.callsOf("complete")).toHaveLength(2));
  expect(computer.callsOf("complete")).toMatchObject([{ outcome: "stopped" }, { outcome: "stopped" }]);
  expect(notice.isOpen).toBe(false);
  expect(computer.service.getMenuState().running).toEqual([]);
});

test("a long output is uploaded, and the result arrives even if that fails", async () => {
  const computer = setUpService();
  await computer.start();
  // Only the first upload gets this answer. So r1 completes with a null `outputStorageId`, and r2
  // with the id of its stored output.
  computer.fetchImpl.mockResolvedValueOnce(new Response("", { status: 500 }));
  for (const [requestId, outputStorageId] of [
    ["r1", null],
    ["r2", "output-1"],
  ] as const) {
    computer.list([runRequest(requestId)]);
    (await openCard(computer)).answer({ action: "run" });
    await vi.waitFor(() => expect(computer.callsOf("claim")).toContainEqual({ requestId, approvedBy: "click" }));
    // While no run has started, `pop` returns undefined and the call throws, so `waitFor` tries
    // again. Taking the run off the list keeps the next round from ending the same one.
    await vi.waitFor(() => computer.runs.pop()!.end({ fullOutput: Buffer.from("much") }));
    await vi.waitFor(() =>
      expect(computer.callsOf("complete").at(-1)).toMatchObject({ requestId, result: { outputStorageId } }),
    );
  }
  expect(computer.fetchImpl).toHaveBeenLastCalledWith(
    "http://storage/output",
    expect.objectContaining({ method: "POST", headers: { "Content-Type": "text/plain; charset=utf-8" } }),
  );
  expect(computer.log.mock.calls.flat()).toContain(
    'desktop_computer_access_output_upload_failed request_id=r1 error="Upload failed with HTTP 500."',
  );
});

test("the error about an invalid upload URL doesn't quote it, since it may hold a secret", async () => {
  // A path without a host isn't a valid URL for `fetch`, and error messages about such URLs tend
  // to repeat them in full.
  const sent = uploadOutput(Buffer.from("much"), { fetchImpl: fetch, uploadUrl: "/output?token=secret" });
  // The lookahead at the start rejects a message with "secret" anywhere in its first line, and the
  // pattern accepts any other text.
  await expect(sent).rejects.toThrow(/^(?!.*secret)/);
});
