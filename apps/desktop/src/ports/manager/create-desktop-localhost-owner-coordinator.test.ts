/*
 * Runs the real coordinator against two fake managers that log selections and suppressed ports,
 * and checks which machine gets localhost as selections, owners and accounts change. The signed-in
 * user and the stored owners are variables, rebuilt with the coordinator before each test. The
 * coordinator remembers the user until `handleAuthChange`, so a test that changes `user` must call
 * that too. The expected call lists depend on order, which differs with and without an owner.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DesktopLocalhostOwners } from "../../settings/localhost-owners.ts";
import { buildDesktopPortState } from "../entries/build-desktop-port-state.ts";
import {
  createDesktopLocalhostOwnerCoordinator,
  type DesktopLocalhostOwnerCoordinator,
} from "./create-desktop-localhost-owner-coordinator.ts";
import { buildContext } from "./testing.ts";

const AWARE = { localhostOwnerAware: true };
const OLDER_PAGE = { localhostOwnerAware: false };

let user: string | null;
let stored: DesktopLocalhostOwners;
let forwarding: ReturnType<typeof createFakeManager>;
let discovery: ReturnType<typeof createFakeManager>;
let coordinator: DesktopLocalhostOwnerCoordinator;
const saveStoredOwners = vi.fn();
const onAccountChange = vi.fn();

beforeEach(() => {
  user = "mira";
  stored = {};
  saveStoredOwners.mockReset().mockImplementation(async (owners) => {
    stored = owners;
  });
  onAccountChange.mockReset().mockResolvedValue(undefined);
  forwarding = createFakeManager("forwarding");
  discovery = createFakeManager("discovery");
  coordinator = createDesktopLocalhostOwnerCoordinator({
    discoveryManager: discovery,
    forwardingManager: forwarding,
    getStoredOwners: () => stored,
    onAccountChange,
    readViewerUserId: async () => user,
    saveStoredOwners,
  });
});

test.each([
  ["is released", () => coordinator.setLocalhostOwner(null)],
  ["loses its project", () => coordinator.releaseProject("i-harbor")],
])("localhost stays on its owner machine while another is selected, until the owner %s", async (_way, release) => {
  await coordinator.setPortRuntimeContext(buildContext("harbor"), AWARE);
  await coordinator.setSuppressedRemotePorts([3000]);
  await coordinator.setLocalhostOwner(keep("harbor"));
  // Without an owner, ports are suppressed before the machine is selected. Keeping localhost on
  // harbor selects first and allows all ports after that, so none is claimed for the previous
  // machine in between.
  expect(forwarding.calls.splice(0)).toEqual(["leave ", "harbor", "leave 3000", "harbor", "leave "]);

  await coordinator.setPortRuntimeContext(buildContext("ledger"), AWARE);
  expect([forwarding.calls.splice(0), discovery.calls.at(-1)]).toEqual([["harbor", "leave "], "ledger"]);
  expect(coordinator.getState()).toMatchObject({ selectedAlias: "discovery", localhostOwner: { label: "Harbor" } });
  expect(coordinator.getRoutedState()).toMatchObject({ selectedAlias: "forwarding", portRuntimeLabel: "Harbor" });

  await coordinator.releaseProject("another");
  expect(forwarding.calls).toEqual([]);
  await release();
  // The remembered 3000 is suppressed again before ledger takes localhost, and the discovery
  // manager is left without a machine.
  expect([forwarding.calls, discovery.calls.at(-1)]).toEqual([["leave 3000", "ledger"], "none"]);
  expect(coordinator.getState()).toMatchObject({ selectedAlias: "forwarding", localhostOwner: null });
  expect(stored).toEqual({});
});

test("with a page that doesn't support owner machines, localhost follows the selection", async () => {
  await coordinator.setLocalhostOwner(keep("harbor"));
  await coordinator.setPortRuntimeContext(buildContext("ledger"), OLDER_PAGE);
  // An older page turns the owner off only in memory; what is stored for mira stays as it was.
  expect([forwarding.calls.at(-1), stored.mira?.label]).toEqual(["ledger", "Harbor"]);
});

test("the owner machine gets its project's latest policy, also after the settings could not be written", async () => {
  const project = { projectFingerprint: "p" };
  await coordinator.setLocalhostOwner(keep("harbor", project));
  const selected = { ...buildContext("ledger", { configurationRevision: 2 }), ...project };
  // The failed save leaves the coordinator's own copy of the owners untouched, yet routing still
  // runs, so ledger is discovered. The repeated selection is unchanged, but the owner's policy is
  // still outdated, so it is saved again.
  saveStoredOwners.mockRejectedValueOnce(new Error("disk full"));
  await expect(coordinator.setPortRuntimeContext(selected, AWARE)).rejects.toThrow("disk full");
  expect(discovery.calls.at(-1)).toBe("ledger");
  await coordinator.setPortRuntimeContext(selected, AWARE);
  expect(stored.mira!.context).toMatchObject({ primaryAlias: "harbor", portForwarding: { configurationRevision: 2 } });
});

test("only the current owner can be refreshed", async () => {
  expect(await coordinator.refreshLocalhostOwner(keep("harbor"))).toBe(false);
  await coordinator.setLocalhostOwner(keep("harbor"));
  expect(await coordinator.refreshLocalhostOwner(keep("ledger"))).toBe(false);
  expect(await coordinator.refreshLocalhostOwner(keep("harbor"))).toBe(true);
  // The one save is from `setLocalhostOwner`: a refresh with an equal owner returns true without
  // writing or routing.
  expect(saveStoredOwners).toHaveBeenCalledOnce();
  expect(await coordinator.refreshLocalhostOwner({ ...keep("harbor"), label: "Port" })).toBe(true);
  expect(stored.mira!.label).toBe("Port");
  const context = buildContext("harbor", { configurationRevision: 2 });
  expect(await coordinator.refreshLocalhostOwner({ ...keep("harbor"), context })).toBe(true);
  expect(forwarding.setSelectedRuntimeContext.mock.lastCall).toMatchObject([
    { portForwarding: { configurationRevision: 2 } },
  ]);
  await expect(coordinator.refreshLocalhostOwner({ label: "x" })).rejects.toThrow("Invalid localhost owner.");
});

test("after a sign-out nothing is on localhost, whatever fails and whatever the page still sends", async () => {
  await coordinator.setLocalhostOwner(keep("harbor"));
  user = null;
  // Routing and the account callback both run even if one fails, so localhost is freed although
  // this rejects.
  onAccountChange.mockRejectedValue(new Error("still held"));
  await expect(coordinator.handleAuthChange()).rejects.toThrow("still held");
  expect(forwarding.calls.at(-1)).toBe("none");
  await coordinator.setPortRuntimeContext(buildContext("harbor"), AWARE);
  expect(forwarding.calls.at(-1)).toBe("none");
  await expect(coordinator.setLocalhostOwner(keep("harbor"))).rejects.toThrow("Sign in to keep localhost");
  await coordinator.handleAuthChange();
  // The second `handleAuthChange` reads null again, the account it already has, so it returns
  // before the callback.
  expect(onAccountChange).toHaveBeenCalledOnce();
});

test("a selection that failed is tried again when the page repeats it", async () => {
  // The rejection leaves the routing marked as unfinished, so the same context isn't dismissed as
  // unchanged. Once the second call has succeeded, a third adds no calls.
  forwarding.setSelectedRuntimeContext.mockRejectedValueOnce(new Error("busy"));
  await expect(coordinator.setPortRuntimeContext(buildContext("harbor"), AWARE)).rejects.toThrow("busy");
  await coordinator.setPortRuntimeContext(buildContext("harbor"), AWARE);
  const { length } = forwarding.calls;
  expect(forwarding.calls.at(-1)).toBe("harbor");
  await coordinator.setPortRuntimeContext(buildContext("harbor"), AWARE);
  expect(forwarding.calls).toHaveLength(length);
});

/**
 * `details` overrides fields of the context, not of the owner, so tests that need another label
 * spread the result.
 */
function keep(machine: string, details: object = {}) {
  const label = machine.replace(/^./, (letter) => letter.toUpperCase());
  return { context: { ...buildContext(machine), ...details }, label, clientThreadId: null };
}

/** Records which machine is selected, and which ports are suppressed. */
function createFakeManager(name: string) {
  const calls: string[] = [];
  // This state never changes, and its `selectedAlias` is the fake's name, which shows from which
  // manager a state came.
  const state = buildDesktopPortState({
    context: null,
    discoverOnly: false,
    entries: [],
    error: null,
    selectedAlias: name,
    status: "connected",
    suppressedRemotePorts: new Set(),
  });
  return {
    calls,
    getState: () => state,
    prepareForQuit: vi.fn(),
    setSelectedRuntimeContext: vi.fn(async (context: unknown) => {
      calls.push((context as { primaryAlias: string } | null)?.primaryAlias ?? "none");
    }),
    // An array becomes its joined items: `[3000]` is logged as "leave 3000", and `[]` as "leave "
    // with a trailing space.
    setSuppressedRemotePorts: async (ports?: readonly unknown[] | null) => void calls.push(`leave ${ports}`),
    subscribe: () => () => {},
  };
}
