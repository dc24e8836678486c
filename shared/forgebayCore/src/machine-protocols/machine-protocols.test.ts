/*
 * Checks three helpers of the machine protocols against tables of cases: which ports are reserved,
 * how a listener's address is built or refused, and how a ready frame is read. The refused
 * addresses each change one field of the valid `exec` listener, so a failing row points at the
 * rule that broke.
 */
import { expect, test } from "vitest";
import { buildManagedDaemonDirectWebSocketUrl } from "./daemon-address.ts";
import { parseControlReadyMessage } from "./tty-control-protocol.ts";
import { isReservedSystemPort } from "./well-known-ports.ts";

test("a machine keeps eleven ports for itself", () => {
  // The order matters, since the expectation takes the first eleven: a newly reserved port goes
  // before 8080 and raises the count. "22" stays out because the lookup doesn't convert text to
  // numbers.
  const candidates = [22, 111, 2222, 8788, 29998, 32123, 47823, 47824, 47825, 47826, 47827, 8080, 0, 65536, 22.5, "22"];
  expect(candidates.filter((port) => isReservedSystemPort({ port }))).toEqual(candidates.slice(0, 11));
});

const exec = { audience: "exec", provider: "e2b", providerInstanceId: "box-1" } as const;
test.each([
  [{ ...exec, pathname: "/ws" }, "wss://32123-box-1.ports.example/ws"],
  [{ ...exec, audience: "session" as const }, "wss://8788-box-1.ports.example"],
])("builds the listener address of %j", (listener, url) => {
  expect(buildManagedDaemonDirectWebSocketUrl(listener)).toBe(url);
});

const invalidId = "Managed daemon provider instance ID is invalid.";
const invalidPath = "Managed daemon WebSocket path is invalid.";
// The long values are just over their limits: an id of 257 characters against 256, and a path of
// 2049, slash included, against 2048.
test.each([
  [{ provider: "other" }, "Unsupported managed daemon provider."],
  [{ providerInstanceId: "box_1" }, invalidId],
  [{ providerInstanceId: "box.evil.example/" }, invalidId],
  [{ providerInstanceId: " box" }, invalidId],
  [{ providerInstanceId: "b".repeat(257) }, invalidId],
  [{ pathname: "ws" }, invalidPath],
  [{ pathname: "/ws#x" }, invalidPath],
  [{ pathname: "/ws\n" }, invalidPath],
  [{ pathname: `/${"w".repeat(2048)}` }, invalidPath],
])("refuses to build an address with %j", (change, message) => {
  expect(() => buildManagedDaemonDirectWebSocketUrl({ ...exec, ...change })).toThrow(message);
});

/**
 * 32 bytes make 43 characters. Without the first one, 42 remain, which can't hold 32 bytes, so the
 * second row loses its confirmation but is still read.
 */
const confirmation = Buffer.alloc(32, 7).toString("base64url");
const ready = { type: "control_ready", protocolVersion: 1, capabilities: [] };
test.each([
  [
    { ...ready, authConfirmation: confirmation, more: true },
    { ...ready, authConfirmation: confirmation },
  ],
  [
    { ...ready, capabilities: ["a", " ", 3], authConfirmation: confirmation.slice(1) },
    { ...ready, capabilities: ["a"] },
  ],
  [{ ...ready, protocolVersion: "1" }, null],
  [{ ...ready, type: "error" }, null],
])("reads the ready frame %j", (frame, message) => {
  expect(parseControlReadyMessage(frame)).toEqual(message);
});
