import {
  compileProjectPortForwardingPolicy,
  lookupProjectPortForwardingPolicy,
} from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import { normalizeDesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import { createDefaultProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";
import { expect, test, vi } from "vitest";
import { buildDesktopPortState, type PortStateSource } from "./build-desktop-port-state.ts";
import { createPortStatePublisher } from "./create-port-state-publisher.ts";
import { describePortHolder } from "./describe-port-holder.ts";
import { createPlacement, type PortEntry, type PortPlacement } from "./port-entry.ts";

const context = normalizeDesktopPortRuntimeContext({
  primaryAlias: "harbor",
  primaryInstanceId: "i-1",
  executionInstanceId: "i-2",
  computeProvider: "e2b",
});
const policy = compileProjectPortForwardingPolicy(createDefaultProjectPortForwardingSettings());

test("shows the placed ports of the selected machine, in order, and the ports forwarded to localhost", () => {
  const state = build({
    entries: [
      entry(8080, createPlacement("conflict", describePortHolder(null))),
      entry(5432, createPlacement("forwarded", { visibleLocalPort: 5432 }), { appProtocol: "tcp" }),
      entry(3000, createPlacement("forwarded", { visibleLocalPort: 3001 }), { appProtocol: "http", pid: 7 }),
      entry(4000, null),
      entry(5000, createPlacement("forwarded", { visibleLocalPort: 5000 }), { executionInstanceId: "i-old" }),
    ],
  });
  expect(state.entries).toMatchObject([
    { remotePort: 3000, localPort: 3001, localUrl: "http://localhost:3001/", pid: 7, canApproveAlternate: false },
    { remotePort: 5432, localAddress: "localhost:5432", localUrl: null },
    { remotePort: 8080, localAddress: "localhost:?", localUrl: null, canApproveAlternate: true },
  ]);
  expect(state.forwards).toEqual(state.entries.slice(0, 2));
  expect(state.entries[2]).toMatchObject({ box: "harbor (forgebay)", boxKey: "instance:i-2" });
  expect(state.entries[2]).not.toHaveProperty("localPort");
});

test("offers no other local port if ports are only listed, or while the client looks for one already", () => {
  const taken = createPlacement("conflict", describePortHolder(null));
  const offers = (source: Partial<PortStateSource>) => build(source).entries.map((row) => row.canApproveAlternate);
  expect(offers({ discoverOnly: true, entries: [entry(3000, taken)] })).toEqual([false]);
  expect(offers({ entries: [entry(3000, taken, { alternateApproved: true })] })).toEqual([false]);
});

test("without a selected machine, names only the alias", () => {
  expect(build({ context: null })).toMatchObject({
    executionInstanceId: null,
    projectFingerprint: null,
    forwardingEnabled: true,
    portRuntimeLabel: "chosen",
  });
});

test("notifies listeners only about changes", () => {
  let status: PortStateSource["status"] = "waiting";
  const publisher = createPortStatePublisher(() => build({ status }));
  const listener = vi.fn();
  const unsubscribe = publisher.subscribe(listener);
  publisher.publish();
  publisher.publish();
  status = "connected";
  publisher.publish();
  unsubscribe();
  status = "stale";
  publisher.publish();
  expect(listener.mock.calls.map(([state]) => state.status)).toEqual(["waiting", "connected"]);
});

test.each([
  ["desktop", "desktop:local-preview", "a stable local URL"],
  ["desktop", "desktop:mcp-callback", "an MCP sign-in"],
  ["desktop", "manual", "desktop"],
  ["fgbd", "ssh-proxy:harbor", "fgb ssh proxy"],
  ["fgbd", "manual", "fgb ports fwd"],
  ["fgbd", "manually", "fgbd"],
] as const)("a port held by %s with the owner key %s is shown as held by %s", (holder, ownerKey, label) => {
  expect(describePortHolder({ holder, ownerKey }).holderLabel).toBe(label);
});

function build(source: Partial<PortStateSource>) {
  return buildDesktopPortState({
    context,
    discoverOnly: false,
    entries: [],
    error: null,
    selectedAlias: "chosen",
    status: "connected",
    suppressedRemotePorts: new Set(),
    ...source,
  });
}

function entry(remotePort: number, placement: PortPlacement | null, details: Partial<PortEntry> = {}): PortEntry {
  return {
    remotePort,
    executionInstanceId: "i-2",
    appProtocol: null,
    pid: null,
    processName: null,
    processCmdline: null,
    internal: false,
    placement,
    forward: null,
    policyDecision: lookupProjectPortForwardingPolicy(policy, remotePort),
    alternateApproved: false,
    approvedAlternateLocalPort: null,
    ...details,
  };
}
