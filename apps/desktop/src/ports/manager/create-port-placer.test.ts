/*
 * Runs the port manager through the test harness and checks the text shown for each reported port,
 * along with the leases and listeners left behind. Most tests follow one path: select the machine,
 * set refusals or foreign leases, report ports, wait for the expected texts, then advance the test
 * clock to set off retries or end drains. The current harness is kept in one variable that the
 * helpers read and that is ended after each test, so a test must call the start helper before
 * anything else.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { listCandidatePorts } from "./list-candidate-ports.ts";
import { buildContext, startManager } from "./testing.ts";

let run: ReturnType<typeof startManager>;
afterEach(() => run?.end());

async function start(options: Parameters<typeof startManager>[0] = {}, portForwarding = {}) {
  run = startManager(options);
  await run.manager.setSelectedRuntimeContext(buildContext("harbor", portForwarding));
}

/** Waits until the machine's ports are shown with these texts. */
function shows(places: Record<number, string>): Promise<void> {
  // Polls, because placing is asynchronous. The whole map is compared, so an unexpected extra port
  // fails too.
  return vi.waitFor(() => expect(run.show()).toEqual(places));
}

test("a taken port is shown with its holder, and forwarded as soon as it is free", async () => {
  await start();
  run.refusals.set(3000, "EADDRINUSE");
  const lease = await run.lease(4000, { ownerKey: "connect:harbor" });
  run.service.report("harbor", 3000, 4000);
  await shows({
    3000: "conflict localhost:3000 is in use by another local process.",
    4000: "conflict localhost:4000 is in use by fgb connect.",
  });
  // The failed attempt on 3000 must leave no lease; the one left is the foreign lease on 4000.
  expect(run.listLeases()).toEqual(["4000.lock"]);
  run.refusals.clear();
  await lease.release();
  // Conflicts are tried again after 1000 ms of the test clock.
  run.clock.advance(1000);
  await shows({ 3000: "forwarded 3000", 4000: "forwarded 4000" });
  expect(run.listLeases()).toEqual(["3000.lock", "4000.lock"]);
});

test("a port that an fgb tool already forwards, or another client holds, is left to them", async () => {
  await start();
  await run.lease(3000, { instanceId: "i-harbor", ownerKey: "manual", remotePort: 3000 });
  await run.lease(4000, { holder: "desktop", ownerKey: "desktop:selected" });
  // Has the same target as the reported port, yet counts as a collision: a stable local URL
  // doesn't make plain localhost:5000 reach the machine.
  await run.lease(5000, {
    holder: "desktop",
    instanceId: "i-harbor",
    ownerKey: "desktop:local-preview",
    remotePort: 5000,
  });
  run.service.report("harbor", 3000, 4000, 5000);
  await shows({
    3000: "forwarded_elsewhere_same_target 3000 Already forwarded by fgb ports fwd.",
    4000: "local_policy_collision localhost:4000 is in use by desktop.",
    5000: "local_policy_collision localhost:5000 is in use by a stable local URL.",
  });
});

test.each([
  ["LOW_PORT_NEEDS_RULE", "Add a rule in Configure port forwarding to use localhost:80."],
  ["LOW_PORT_RELAY_FAILED", "Orvane couldn't open localhost:80 on this computer."],
  ["EACCES", "This computer doesn't let Orvane use localhost ports below 1024."],
  ["EDITOR_PORT", "Orvane keeps localhost:80 for its editor."],
])("a port that is refused with %s says why, or what to do", async (code, message) => {
  vi.spyOn(console, "error").mockReturnValue();
  await start();
  run.refusals.set(80, code);
  run.service.report("harbor", 80);
  await shows({ 80: `conflict ${message}` });
  expect(run.listLeases()).toEqual([]);
});

// Each claim awaits the ready mock once, so its call count is the number of claims: 2 for the
// first run, 3 after the retry of 4000 alone, 5 once the rule lets both ports be tried.
test("a port that needs a rule is retried only once there is one, not along with other ports", async () => {
  const ready = vi.fn(async () => {});
  await start({ waitForLocalPreviewReady: ready });
  run.refusals.set(80, "LOW_PORT_NEEDS_RULE");
  await run.lease(4000, { ownerKey: "connect:harbor" });
  run.service.report("harbor", 80, 4000);
  const taken = "conflict localhost:4000 is in use by fgb connect.";
  await shows({ 80: "conflict Add a rule in Configure port forwarding to use localhost:80.", 4000: taken });
  run.clock.advance(1000);
  await vi.waitFor(() => expect(ready).toHaveBeenCalledTimes(3));
  run.refusals.clear();
  const rule = { id: "r", action: "forward", remote: { startPort: 80, endPort: 80 }, localStartPort: 80 };
  await run.manager.setSelectedRuntimeContext(buildContext("harbor", { rules: [rule] }));
  await shows({ 80: "forwarded 80", 4000: taken });
  expect(ready).toHaveBeenCalledTimes(5);
});

test("a runtime folder of another user is reported as such, and not as a taken port", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "forwards-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const theirs = join(folder, "theirs");
  // A symlink is enough to set off this refusal, so the test needs no second user account.
  symlinkSync(folder, theirs);
  await start({ resolveRuntimeDir: () => theirs });
  run.service.report("harbor", 3000);
  await shows({
    3000: `conflict ${theirs} belongs to another user. Ask them or an administrator to remove it.`,
  });
});

test("after an approval, the next free port is used, and stays until the person unpins it", async () => {
  // Sends remote port 9000 to local port 3000, which remote port 3000 prefers as well. The rule's
  // port wins and the other collides.
  const rule = { id: "r", action: "forward", remote: { startPort: 9000, endPort: 9000 }, localStartPort: 3000 };
  await start({}, { rules: [rule] });
  run.service.report("harbor", 3000, 9000);
  const collision = "local_policy_collision localhost:3000 is also preferred by remote port 9000.";
  await shows({ 3000: collision, 9000: "forwarded 3000" });

  // With 3000 held by the other forward and 3001 refused, the search ends at 3002.
  run.refusals.set(3001, "EADDRINUSE");
  run.manager.approveAlternatePort(3000);
  expect(run.manager.getState().entries[0]).toMatchObject({ canApproveAlternate: false });
  const moved = "forwarded 3002 Using localhost:3002 because localhost:3000 is in use by desktop.";
  await shows({ 3000: moved, 9000: "forwarded 3000" });

  // Doesn't touch the open listener; it matters only when 3002 is claimed again after the machine
  // is reselected.
  run.refusals.set(3002, "EADDRINUSE");
  await run.manager.setSelectedRuntimeContext(null);
  await run.manager.setSelectedRuntimeContext(buildContext("harbor", { rules: [rule] }));
  // The pin outlives the deselection, and without a new approval only the pinned port is tried, so
  // there is no silent move to 3003.
  await shows({ 3000: "conflict localhost:3002 is in use by another local process.", 9000: "forwarded 3000" });
  // A new search starts after the pin, at 3003, and the message now names 3002 as the port in use.
  run.manager.approveAlternatePort(3000);
  const again = "forwarded 3003 Using localhost:3003 because localhost:3002 is in use by another local process.";
  await shows({ 3000: again, 9000: "forwarded 3000" });

  run.manager.unpinAlternatePort(3000);
  await shows({ 3000: collision, 9000: "forwarded 3000" });
  expect(run.listOpenPorts()).toEqual([3000]);
});

test("an approval that comes while the port is being tried again is not lost", async () => {
  const ready = vi.fn(async () => {});
  await start({ waitForLocalPreviewReady: ready });
  run.refusals.set(3000, "EADDRNOTAVAIL");
  run.service.report("harbor", 3000);
  await shows({ 3000: "conflict localhost:3000 is in use by another local process." });
  // Approves from inside the retry's claim, when that run has already decided not to search. The
  // approval must survive until the next run, which finds 3001.
  ready.mockImplementationOnce(async () => run.manager.approveAlternatePort(3000));
  run.clock.advance(1000);
  await vi.waitFor(() => expect(run.listOpenPorts()).toEqual([3001]));
});

test("if no other port is free, the first conflict is shown again, and a new search can be approved", async () => {
  await start();
  // Covers the preferred port and the 50 after it. A search that went further would find a free
  // port and fail the test.
  for (let port = 3000; port <= 3050; port++) run.refusals.set(port, "EADDRINUSE");
  run.service.report("harbor", 3000);
  const conflict = { 3000: "conflict localhost:3000 is in use by another local process." };
  await shows(conflict);
  run.manager.approveAlternatePort(3000);
  // An approval turns this off until its search is over, so waiting for true means waiting for the
  // search to end.
  await vi.waitFor(() => expect(run.manager.getState().entries[0]!.canApproveAlternate).toBe(true));
  await shows(conflict);
});

// Without a search there is one candidate, the pin if set. Searches for 80 go on at 8080, those
// with a pin start right after it, and 65535, the highest port number, ends the list.
test.each([
  [{ preferred: 3000, pinned: null, isSearching: false }, [3000]],
  [{ preferred: 3000, pinned: 3001, isSearching: false }, [3001]],
  [{ preferred: 80, pinned: null, isSearching: true }, [80, 8080, 8129]],
  [{ preferred: 3000, pinned: 3001, isSearching: true }, [3002, 3003, 3052]],
  [{ preferred: 65_534, pinned: null, isSearching: true }, [65_534, 65_535]],
])("for %j, the first, second and last port to try are %j", (request, [first, second, last = second]) => {
  const ports = listCandidatePorts(request);
  // For a single candidate such as 3000, the second is undefined on both sides and the last equals
  // the first.
  expect([ports[0], ports[1], ports.at(-1)]).toEqual([first, second, last ?? first]);
});

test("a port that a stable local URL holds is shared with it", async () => {
  const release = vi.fn(async () => {});
  // The first attempt to share gets nothing, and later ones get an attachment. Without a lease on
  // the port, sharing isn't tried, so the first conflict doesn't use up the null.
  const attach = vi.fn().mockResolvedValueOnce(null).mockResolvedValue({ release });
  await start({ attachToLocalPreviewListener: attach });
  // Stays set to the end, so the final forward can only come from sharing.
  run.refusals.set(3000, "EADDRINUSE");
  run.service.report("harbor", 3000);
  await shows({ 3000: "conflict localhost:3000 is in use by another local process." });
  await run.lease(3000, { holder: "desktop", ownerKey: "desktop:local-preview" });
  run.clock.advance(1000);
  await shows({ 3000: "local_policy_collision localhost:3000 is in use by a stable local URL." });
  run.clock.advance(1000);
  await shows({ 3000: "forwarded 3000" });
  await run.manager.setSelectedRuntimeContext(null);
  expect(release).toHaveBeenCalledOnce();
});

test("hands a port over: it is free at once, and its connections end a little later", async () => {
  await start();
  run.service.report("harbor", 3000);
  await shows({ 3000: "forwarded 3000" });
  const client = await run.connect(3000);
  // Runs in the gap after the listener and lease are gone and before the port is placed again, so
  // it can take the port itself.
  const bind = vi.fn(async () => {
    // Pages that read the state now don't see the hand-over.
    expect([run.show()[3000], run.listOpenPorts(), run.listLeases()]).toEqual(["forwarded 3000", [], []]);
    await run.lease(3000, { holder: "desktop", ownerKey: "desktop:mcp-callback" });
  });
  const target = { executionInstanceId: "i-harbor", remotePort: 3000 };
  // The local port matches but the remote port doesn't, so nothing is stopped and the callback
  // isn't run.
  expect(await run.manager.handOverLocalPort(3000, bind, { ...target, remotePort: 1 })).toBe(false);
  expect(bind).not.toHaveBeenCalled();
  expect(await run.manager.handOverLocalPort(3000, bind, target)).toBe(true);
  expect(run.show()).toEqual({ 3000: "local_policy_collision localhost:3000 is in use by an MCP sign-in." });
  // The open connection has 2000 ms to finish: it survives 1999 and is ended by the last one.
  run.clock.advance(1999);
  expect(client.closed).toBe(false);
  run.clock.advance(1);
  // The socket has to be read to its end before its close event can be relied on.
  await once(client.resume(), "close");
});
