/*
 * Checks how parts are collected and run: the order of steps, what a failure stops, and which
 * bridge components are accepted. Each test builds its own collection with createRuntimeParts, so
 * no parts carry over. Failures that are only logged are observed through a silenced
 * console.error, which is replaced before each test and restored after it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopPasskeyTarget } from "../passkeys/desktop-passkey-target.ts";
import { createRuntimeParts } from "./runtime-parts.ts";

// Vitest takes a function returned from beforeEach as a clean-up. The spy is itself callable, so
// void keeps it from being returned.
beforeEach(() => void vi.spyOn(console, "error").mockReturnValue());
afterEach(() => vi.restoreAllMocks());

const fail = () => {
  throw new Error("broken");
};

// The tray's part is added first, yet its step runs third, because the lists of step names decide
// and not the order of adding.
test("steps run in the client's order, whichever part was built first", () => {
  const { add, getQuitSteps, runReadySteps } = createRuntimeParts();
  const ran: string[] = [];
  const run = (name: string) => () => ran.push(name);
  add({
    part: { whenReady: { "tray.create": run("tray") }, atQuit: { "desktopPasskeyBroker.dispose": run("broker") } },
  });
  add({
    part: {
      whenReady: { "mainWindow.create": run("window"), "bridge.register": run("bridge") },
      atQuit: { "desktop-updater.prepareForQuit": run("updater") },
    },
  });
  runReadySteps();
  for (const step of getQuitSteps()) step.run();
  expect(ran).toEqual(["bridge", "window", "tray", "updater", "broker"]);
});

test("a step that fails ends the start only while there is no main window", async () => {
  const early = createRuntimeParts();
  early.add({ part: { whenReady: { "applicationMenu.build": fail } } });
  // The menu step comes before mainWindow.create in the list, so its error leaves runReadySteps.
  expect(early.runReadySteps).toThrow("broken");

  const late = createRuntimeParts();
  const broadcast = vi.fn();
  // The first failure is a rejected promise, which is only logged even before the window step. The
  // second is thrown after that step. No part handles mainWindow.create here: passing its place in
  // the list is enough.
  late.add({ part: { whenReady: { "computerAccess.start": async () => fail(), "tray.create": fail } } });
  late.add({ part: { whenReady: { "updater.broadcastState": broadcast } } });
  late.runReadySteps();
  expect(broadcast).toHaveBeenCalled();
  // A rejection is logged in a later microtask, so the count of two has to be waited for.
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledTimes(2));
});

test("a part that fails at an account change doesn't keep the other parts from following it", async () => {
  const { add, tell } = createRuntimeParts();
  const follow = vi.fn();
  add({ part: { onAuthChange: fail } });
  add({ part: { onAuthChange: follow } });
  tell("onAuthChange");
  await vi.waitFor(() => expect(console.error).toHaveBeenCalled());
  expect(follow).toHaveBeenCalled();
});

// The last two calls are for the type checker: an expect-error line is itself an error if the code
// below it compiles.
test("accepts only components that have all their operations and let pages send any value", () => {
  const { add, getComponents } = createRuntimeParts();
  const setTarget = (_target: DesktopPasskeyTarget | null) => {};
  const mcpOauth = { authorize: async (_request: unknown) => fail(), cancel: async (_request: unknown) => false };
  add({ part: { bridge: { mcpOauth, passkeyBroker: { setTarget } } } });
  expect(getComponents().passkeyBroker.setTarget).toBe(setTarget);
  expect(getComponents().codexTerminal.closeAll).toThrow("unavailable");

  // @ts-expect-error: it lacks an operation
  add({ part: { bridge: { mcpOauth: { authorize: mcpOauth.authorize } } } });
  // @ts-expect-error: pages may send anything here
  add({ part: { bridge: { mcpOauth: { ...mcpOauth, cancel: async (_id: string) => true } } } });
});
