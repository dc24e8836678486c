/*
 * Tests how computer access is turned on, paused, resumed and turned off, and how it reacts to
 * lost connections, account changes and phone pairing. Each test sets up its own computer, whose
 * answers, windows and signed-in viewer can be replaced, and which records calls, cards, pairings
 * and subscriptions. Updates from the service are pushed in with `computer.list`; effects that
 * follow later are awaited with `vi.waitFor`. Many tests hold a promise open on purpose, to show
 * what must already have happened before the service answers.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { runRequest, setUpService } from "./testing.ts";

test("turning on needs the person's consent, and turning off removes everything that was allowed", async () => {
  const computer = setUpService({ enabled: false });
  const { service, state, windows } = computer;
  await service.start();
  expect(await service.getSettingsState()).toMatchObject({ available: true, status: "off", email: "mira@example" });
  // Starting while access is off tells the service nothing.
  expect(computer.calls).toEqual([]);

  windows.confirmEnable.mockResolvedValueOnce(false);
  expect(await service.requestEnable()).toEqual({ ok: false, reason: "cancelled" });
  // Both calls run at the same time and share one window and one result. Together with the refusal
  // above, that makes two windows rather than three, and a single registration.
  expect(await Promise.all([service.requestEnable(), service.requestEnable()])).toEqual([{ ok: true }, { ok: true }]);
  expect(windows.confirmEnable).toHaveBeenCalledTimes(2);
  expect(windows.confirmEnable).toHaveBeenCalledWith({ email: "mira@example", computerName: "Desk" });
  expect(computer.callsOf("register")).toEqual([
    { name: "Desk", platform: process.platform, shell: expect.any(String), appVersion: "" },
  ]);
  expect(service.getMenuState().status).toBe("on");

  // A waiting request and a paired phone give the turn-off something to remove.
  computer.list([runRequest("r1")]);
  await vi.waitFor(() => expect(computer.cards).toHaveLength(1));
  await computer.allowlist.setPairedPhone({ userId: "mira", pairingId: "p1", now: 1 });
  await service.turnOff();
  expect(computer.cards).toEqual([]);
  // The waiting request is denied before the service is told to forget the computer, and no call
  // comes after that.
  expect(computer.calls.slice(-2)).toEqual([
    ["deny", { requestId: "r1", reason: "denied" }],
    ["forget", {}],
  ]);
  expect(await state.get()).toMatchObject({ enabledUserId: null });
  expect(await computer.allowlist.pairedPhoneFor("mira")).toBeNull();
  expect(computer.subscriptions.map(({ isOpen }) => isOpen)).toEqual([false]);
});

test("computer access is turned on only for the account that the window named", async () => {
  const computer = setUpService({ enabled: false });
  // The account changes while the window is open, after it has named mira. The viewer is looked up
  // again once the person agrees, and since the ids differ, the consent counts as cancelled and
  // nothing is registered.
  computer.windows.confirmEnable.mockImplementationOnce(async () => {
    computer.viewer.userId = "tomas";
    return true;
  });
  expect(await computer.service.requestEnable()).toEqual({ ok: false, reason: "cancelled" });
  expect(computer.callsOf("register")).toEqual([]);
});

test("turning off takes effect at once, and doesn't undo a later turn-on while the service is slow", async () => {
  const computer = setUpService();
  await computer.start();
  // Keeps the "forget" call unanswered, so the turn-off is finished locally but still busy telling
  // the service.
  const forgotten = Promise.withResolvers<object>();
  computer.answers.forget = () => forgotten.promise;
  const off = computer.service.turnOff();
  // Reads the file itself, to show that the change has reached the disk and not just memory.
  const saved = () => JSON.parse(readFileSync(join(computer.userDataPath, "computer-access.json"), "utf8"));
  await vi.waitFor(() => expect(saved().enabledUserId).toBeNull());
  await vi.waitFor(() => expect(computer.callsOf("forget")).toHaveLength(1));
  const on = computer.service.requestEnable();
  await vi.waitFor(() => expect(computer.windows.confirmEnable).toHaveBeenCalled());
  // The person is being asked already, but the turn-on must wait its turn behind the turn-off. If
  // it registered now, the older "forget" could still undo it.
  expect(computer.callsOf("register")).toEqual([]);
  forgotten.resolve({});
  await Promise.all([off, on]);
  expect(saved().enabledUserId).toBe("mira");
  // The turn-off closed the first subscription; the second belongs to the new turn-on.
  expect(computer.subscriptions.map(({ isOpen }) => isOpen)).toEqual([false, true]);
});

test.each([
  ["pause", { paused: true }],
  ["turn-off", { enabledUserId: null }],
])("a %s doesn't wait for earlier changes", async (how, saved) => {
  const computer = setUpService();
  const { answers, service, state } = computer;
  await computer.start();
  // From here on no viewer lookup settles, so a change that waited for an earlier one would never
  // be saved and `waitFor` would give up.
  answers.getViewer = () => new Promise(() => {});
  // The person clicks twice, since the service is slow.
  void service.setPaused(false);
  void service.setPaused(false);
  // Not awaited, since telling the service needs the viewer lookup that never answers. Just the
  // saved state is checked.
  void (how === "pause" ? service.setPaused(true) : service.turnOff());
  await vi.waitFor(async () => expect(await state.get()).toMatchObject(saved));
});

test("what is still under way when computer access is paused or turned off has no effect", async () => {
  const computer = setUpService();
  const viewer = Promise.withResolvers<object>();
  await computer.state.enable({ userId: "mira", email: null });
  computer.answers.getViewer = () => viewer.promise;
  const starting = computer.service.start();
  // Waits until the saved state names mira before the pause overtakes the start.
  await vi.waitFor(async () => expect(await computer.state.get()).toMatchObject({ enabledUserId: "mira" }));
  const pausing = computer.service.setPaused(true);
  // Neither the start nor the pause waits for the service, which may take long to answer.
  await starting;
  await vi.waitFor(async () => expect((await computer.state.get()).paused).toBe(true));
  // The lookup answers after the pause has been saved. The overtaken start must not use this
  // answer to set the status to "on" or to open a subscription.
  viewer.resolve(computer.viewer);
  await pausing;
  expect(computer.service.getMenuState().status).toBe("paused");
  expect(computer.subscriptions).toEqual([]);

  // Does the same one step later: the lookup has succeeded, but the subscription is still being
  // opened when access is turned off.
  const opening = Promise.withResolvers<{ unsubscribe(): void }>();
  computer.controlPlane.subscribeComputerRequests.mockReturnValueOnce(opening.promise as never);
  const resuming = computer.service.setPaused(false);
  await vi.waitFor(() => expect(computer.controlPlane.subscribeComputerRequests).toHaveBeenCalledOnce());
  await computer.service.turnOff();
  const unsubscribe = vi.fn();
  // There was nothing to unsubscribe from during the turn-off, so the subscription has to be
  // closed as soon as it arrives.
  opening.resolve({ unsubscribe });
  await resuming;
  await vi.waitFor(() => expect(unsubscribe).toHaveBeenCalledOnce());
});

test("only the person ends a pause, and a killed client's requests are ended even during a pause", async () => {
  const computer = setUpService();
  await computer.state.enable({ userId: "mira", email: "mira@example" });
  await computer.state.setPaused(true);
  await computer.service.start();
  // A saved pause outlasts a restart: starting ends the interrupted requests and tells the service
  // about the pause again, but doesn't subscribe to requests.
  expect(computer.calls).toEqual([
    ["endInterrupted", {}],
    ["setPaused", { paused: true }],
  ]);
  expect(computer.subscriptions).toEqual([]);

  computer.windows.confirmResume.mockResolvedValueOnce(false);
  expect(await computer.service.confirmResume()).toEqual({ ok: false, reason: "cancelled" });
  expect((await computer.service.getSettingsState()).status).toBe("paused");
  expect(await computer.service.confirmResume()).toEqual({ ok: true });
  // Nothing is paused any more, so this succeeds without a window. The two windows counted below
  // are the refusal and the consent.
  expect(await computer.service.confirmResume()).toEqual({ ok: true });
  expect(computer.windows.confirmResume).toHaveBeenCalledTimes(2);
  // Skips the two calls made by the start. The refused resume has added none.
  expect(computer.calls.slice(2)).toEqual([["setPaused", { paused: false }]]);
  expect(computer.service.getMenuState().status).toBe("on");
});

test("a pause that couldn't be saved can be ended, too", async () => {
  const computer = setUpService();
  await computer.start();
  // The status becomes "paused" before the save is tried, so after this failure the session is
  // paused while the saved state isn't. `confirmResume` has to look at both, or it would report
  // success here without ending the pause.
  const setPaused = vi.spyOn(computer.state, "setPaused").mockRejectedValueOnce(new Error("The disk is full."));
  await expect(computer.service.setPaused(true)).rejects.toThrow("The disk is full.");
  expect(computer.service.getMenuState().status).toBe("paused");
  expect(await computer.service.confirmResume()).toEqual({ ok: true });
  expect(setPaused).toHaveBeenLastCalledWith(false);
  expect(computer.service.getMenuState().status).toBe("on");
});

test("the service is told about a pause as soon as it can be reached", async () => {
  // Fakes just these two functions, so that retry delays can be skipped while dates and file
  // access stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const computer = setUpService();
  await computer.start();
  // The service misses the pause, but the pause holds on this computer, and `setPaused` doesn't
  // reject.
  computer.answers.setPaused = () => Promise.reject(new Error("Offline."));
  await computer.service.setPaused(true);
  expect(computer.service.getMenuState().status).toBe("paused");
  delete computer.answers.setPaused;
  // The first retry comes after 5 seconds. The two equal calls below are the failed one and its
  // repetition.
  await vi.advanceTimersByTimeAsync(5_000);
  await vi.waitFor(() => expect(computer.callsOf("setPaused")).toEqual([{ paused: true }, { paused: true }]));
  // Ten more minutes without another call show that retrying stops after a success.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(computer.calls).toHaveLength(2);
});

test("while the service can't be reached, the client retries with growing delays", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const computer = setUpService();
  const offline = () => Promise.reject(new Error("Offline."));
  const online = computer.answers.getViewer!;
  const lookUp = vi.fn(offline);
  computer.answers.getViewer = lookUp;
  await computer.start();
  // The delays grow up to one minute and then stay there. One millisecond before each delay ends
  // there is no new lookup, and the last millisecond brings exactly one.
  for (const delayMs of [5_000, 15_000, 30_000, 60_000, 60_000]) {
    expect(computer.service.getMenuState().status).toBe("connecting");
    const { length } = lookUp.mock.calls;
    await vi.advanceTimersByTimeAsync(delayMs - 1);
    expect(lookUp).toHaveBeenCalledTimes(length);
    await vi.advanceTimersByTimeAsync(1);
    expect(lookUp).toHaveBeenCalledTimes(length + 1);
  }
  // The start was the first attempt, and the five delays above brought five more.
  expect(computer.log).toHaveBeenLastCalledWith('desktop_computer_access_connect_failed attempt=6 error="Offline."');

  // While the list of requests can't be subscribed to, the status isn't "on".
  computer.answers.getViewer = online;
  computer.controlPlane.subscribeComputerRequests.mockRejectedValueOnce(new Error("Offline."));
  await expect(computer.service.reconnect()).rejects.toThrow("Offline.");
  expect(computer.service.getMenuState().status).toBe("connecting");
  // One minute is the longest delay seen above, so the next retry falls within it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(computer.service.getMenuState().status).toBe("on");
});

// The columns are the event, the change to the pushed update, the expected status, the account
// still saved as enabled, and whether the subscription stays open. Moving to another computer ends
// the subscription and the phone's pairing but keeps the account; turning off elsewhere clears the
// account as well. In the last two cases all three stay, and just the waiting cards go.
test.each([
  ["agents have turned to another computer", { active: false, activeComputerName: "Laptop" }, "moved", "mira", false],
  ["computer access has been turned off elsewhere", { active: false, activeComputerName: "" }, "off", null, false],
  ["the account may no longer use computer access", { available: false }, "not_available", "mira", true],
  ["the service answers for another account", { viewerUserId: "tomas" }, "account_mismatch", "mira", true],
])("when %s, waiting requests are dropped", async (_what, change, status, enabledUserId, isOpen) => {
  const computer = setUpService();
  await computer.start();
  await computer.allowlist.setPairedPhone({ userId: "mira", pairingId: "p1", now: 1 });
  const requests = [runRequest("r1")];
  computer.list(requests);
  await vi.waitFor(() => expect(computer.cards).toHaveLength(1));
  // The request is still in this update, so it is the change that removes the card, not the
  // request's absence.
  computer.list(requests, change);
  // Checked without waiting: the cards and the status change together with the update, while the
  // saved state may follow later.
  expect(computer.cards).toEqual([]);
  expect(computer.service.getMenuState().status).toBe(status);
  await vi.waitFor(async () => expect((await computer.state.get()).enabledUserId).toBe(enabledUserId));
  await vi.waitFor(async () => expect(await computer.allowlist.pairedPhoneFor("mira")).toBe(isOpen ? "p1" : null));
  expect(computer.subscriptions[0]!.isOpen).toBe(isOpen);
  // The requests are dropped on this computer without being answered as denied.
  expect(computer.callsOf("deny")).toEqual([]);
  if (status === "moved") expect((await computer.service.getSettingsState()).movedTo).toBe("Laptop");
  // The next update for the right account brings the request back, on a new card.
  computer.list(requests);
  await vi.waitFor(() => expect(computer.cards).toHaveLength(isOpen ? 1 : 0));
});

test("turning off makes no calls with another account's sign-in", async () => {
  const computer = setUpService();
  // Access is saved for mira while tomas is signed in. A "deny" or "forget" would now reach the
  // account of tomas, so turning off changes just the local state.
  computer.viewer.userId = "tomas";
  await computer.start();
  expect(computer.service.getMenuState().status).toBe("account_mismatch");
  await computer.service.turnOff();
  expect(computer.calls).toEqual([]);
  expect((await computer.state.get()).enabledUserId).toBeNull();
});

test("someone who signs in during a pause can withdraw their own permissions", async () => {
  const computer = setUpService();
  await computer.start();
  const entry = { scope: "forgebay", id: "forgebay-1", name: "tidewatch", templateBox: false, endsAt: null } as const;
  // The permission belongs to tomas, although mira is signed in at this point.
  await computer.allowlist.confirmAlwaysAllow({ ...entry, userId: "tomas", now: 1 });
  await computer.service.setPaused(true);
  computer.viewer.userId = "tomas";
  // Looks up the viewer again while the pause goes on. From then on, counting and removing
  // permissions concern tomas.
  await computer.service.reconnect();
  expect(await computer.service.getAlwaysAllowCount()).toBe(1);
  await computer.service.removeAlwaysAllow(entry);
  expect((await computer.service.getSettingsState()).alwaysAllow).toEqual([]);
});

/**
 * Expires so late that no test can outlast it. Tests that need an expired offer override
 * `expiresAt`.
 */
const offer = { pairingId: "p1", name: "Pocket", code: "417", expiresAt: Number.MAX_SAFE_INTEGER };
const phone = { pairingId: "p1", name: "Pocket" };

test("a phone can approve requests once the person has allowed it here", async () => {
  const computer = setUpService();
  await computer.start();
  computer.list([], { phonePairing: offer });
  expect(computer.pairings[0]?.asked).toMatchObject({ email: "mira@example", computerName: "Desk", code: "417" });
  // Checks the order from inside the service call: the pairing must already be saved here when the
  // service hears of the consent.
  computer.answers.confirmPhonePairing = async () => {
    expect(await computer.allowlist.pairedPhoneFor("mira")).toBe("p1");
  };
  computer.pairings[0]!.answer(true);
  await vi.waitFor(() => expect(computer.callsOf("confirmPhonePairing")).toEqual([{ pairingId: "p1" }]));
  // The offer is still part of this update, but its phone is paired by now, so no second window
  // opens.
  computer.list([], { phone, phonePairing: offer });
  expect(computer.pairings).toEqual([]);
  expect((await computer.service.getSettingsState()).phone).toEqual({ name: "Pocket" });
  await computer.service.turnOffPhoneApproval();
  expect((await computer.service.getSettingsState()).phone).toBeNull();
  expect(computer.log).not.toHaveBeenCalled();
});

test("a declined phone is told so, and a replaced or expired offer gets no answer", async () => {
  const computer = setUpService();
  await computer.start();
  computer.list([], { phonePairing: offer });
  // Kept in a variable, since a replaced window leaves the list of pairings.
  const [first] = computer.pairings;
  computer.list([], { phonePairing: { ...offer, pairingId: "p2" } });
  expect(first!.asked.signal.aborted).toBe(true);
  // This offer expired long ago. It still replaces "p2", but gets no window of its own.
  computer.list([], { phonePairing: { ...offer, pairingId: "p3", expiresAt: 1 } });
  await vi.waitFor(() => expect(computer.pairings).toEqual([]));
  // The person has answered none of these three offers, so the service must not be told of a
  // refusal.
  expect(computer.calls).toEqual([]);
  computer.list([], { phonePairing: { ...offer, pairingId: "p4" } });
  // An actual refusal is reported, under the id of the offer that was shown.
  computer.pairings[0]!.answer(false);
  await vi.waitFor(() => expect(computer.calls).toEqual([["declinePhonePairing", { pairingId: "p4" }]]));
  expect(await computer.allowlist.pairedPhoneFor("mira")).toBeNull();
});
