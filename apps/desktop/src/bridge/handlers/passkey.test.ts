/*
 * Checks how long a passkey target lives. A fake broker records each value it is given, and the
 * page's events are emitted by hand to see when a null follows. The tests also look at the
 * listeners left on the page, since a target that is gone or was refused must leave none behind.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

const target = { grantScope: "viewer", instanceId: " i ", provider: "e2b", providerInstanceId: "p" } as const;
/**
 * The instance id arrives trimmed.
 */
const accepted = { ...target, instanceId: "i" };

function openBroker() {
  const setTarget = vi.fn();
  const { load, page } = openBridge({ components: { passkeyBroker: { setTarget } } });
  return { desktopPasskey: load().desktopPasskey, page, received: () => setTarget.mock.calls.map(([value]) => value) };
}

test("the passkey target is cleared when the page that set it navigates or closes", async () => {
  const { desktopPasskey, page, received } = openBroker();
  expect(await desktopPasskey.setTarget(target)).toBe(true);
  // A frame inside the page may navigate without ending the target.
  page.emit("did-start-navigation", { isMainFrame: false, isSameDocument: false });
  expect(received()).toEqual([accepted]);
  // A main-frame navigation clears it even when the document stays the same.
  page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: true });
  expect(received()).toEqual([accepted, null]);

  await desktopPasskey.setTarget(target);
  // Setting again from the same page passes the target on without a null in between, and adds no
  // second pair of listeners: closing the page yields a single null.
  await desktopPasskey.setTarget(target);
  page.destroy();
  expect(received()).toEqual([accepted, null, accepted, accepted, null]);
  expect(page.eventNames()).toEqual([]);
});

test("the page can withdraw its target", async () => {
  const { desktopPasskey, received } = openBroker();
  await desktopPasskey.setTarget(target);
  await desktopPasskey.setTarget(null);
  // The first null comes from releasing the page, the second from the request itself.
  expect(received()).toEqual([accepted, null, null]);
});

test("a refused target leaves no listeners on the page", async () => {
  // No passkeyBroker is supplied here, so setting the target throws before any listener is added.
  const { load, page } = openBridge();
  await expect(load().desktopPasskey.setTarget(target)).rejects.toThrow("Desktop passkey forwarding unavailable.");
  expect(page.eventNames()).toEqual([]);
});

test.each<[string, unknown, string]>([
  ["no target", undefined, "Invalid desktop passkey target."],
  ["a target with an origin", { ...target, origin: "https://shop.example" }, "Invalid desktop passkey target fields."],
  ["a target of another provider", { ...target, provider: "other" }, "Invalid desktop passkey target identity."],
  ["a blank machine", { ...target, instanceId: " " }, "Invalid desktop passkey target identity."],
])("refuses an invalid target: %s", async (_case, value, message) => {
  const { desktopPasskey, received } = openBroker();
  await expect(desktopPasskey.setTarget(value as never)).rejects.toThrow(message);
  expect(received()).toEqual([]);
});
