/*
 * Checks for how long a new listener is still told a sign-in's latest progress event: while the
 * request is pending, but not after it has settled or been cancelled. Events reach the page object
 * through a bridge with a faked agent-auth component.
 */
import { expect, test, vi } from "vitest";
import type { DesktopAgentAuthProgressEvent } from "../../agent-auth/codex/desktop-agent-auth-progress-event.ts";
import { openBridge } from "../testing/open-bridge.ts";

const code: DesktopAgentAuthProgressEvent = {
  type: "codex_device_code",
  verificationUrl: "https://id.example/device",
  userCode: "ABCD",
};

test("a view that opens during a Codex sign-in shows its code, but one that opens afterwards doesn't", async () => {
  // Holds the refresh open until `finish` is called, so that a listener can subscribe in the
  // middle of it.
  const { promise: finished, resolve: finish } = Promise.withResolvers<void>();
  const refreshDesktopAgentAuth = async (request: object) => {
    (request as { onProgress(event: object): void }).onProgress(code);
    await finished;
  };
  const { desktopOnboarding } = openBridge({ components: { agentAuth: { refreshDesktopAgentAuth } } }).load();
  const [early, during, after] = [vi.fn(), vi.fn(), vi.fn()];
  desktopOnboarding.subscribeAgentAuthEvent(early);
  const signIn = desktopOnboarding.refreshAgentAuth({ agent: "codex", method: "device_code" });
  await vi.waitFor(() => expect(early).toHaveBeenCalledWith(code));

  desktopOnboarding.subscribeAgentAuthEvent(during);
  // Needs no waiting, since the replay happens inside the subscribe call.
  expect(during).toHaveBeenCalledWith(code);
  finish();
  await signIn;
  desktopOnboarding.subscribeAgentAuthEvent(after);
  expect(after).not.toHaveBeenCalled();
});

// The last column counts replays: `canceled: true` leaves 0, `canceled: false` leaves 1.
test.each([
  ["is gone once the sign-in is cancelled", true, 0],
  ["is still shown if the cancellation comes too late", false, 1],
])("a sign-in's code %s", async (_case, canceled, replays) => {
  const cancelDesktopAgentAuth = async () => ({ canceled });
  const { load, page } = openBridge({ components: { agentAuth: { cancelDesktopAgentAuth } } });
  const { desktopOnboarding } = load();
  // No refresh is running, so nothing but the cancellation can clear the code.
  page.send("desktop-onboarding:agent-auth-event", code);
  expect(await desktopOnboarding.cancelAgentAuth({ agent: "codex" })).toEqual({ canceled });
  const listener = vi.fn();
  desktopOnboarding.subscribeAgentAuthEvent(listener);
  expect(listener).toHaveBeenCalledTimes(replays);
});
