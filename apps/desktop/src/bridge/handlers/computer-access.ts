/*
 * Serves the computer access settings, if the client has that component. Availability is answered
 * either way, but the settings channels are served only when the component exists, so their
 * handlers use it without checking for it. Pausing takes effect directly, whereas resuming depends
 * on the user's answer.
 */
import type { AlwaysAllowKey } from "../../computer-access/computer-access-settings-state.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { exactText, oneOf, record } from "../checks.ts";
import { computerAccessAvailability, computerAccessChannels } from "../contract/computer-access.ts";

export function serveComputerAccess({ components: { computerAccess }, serve }: BridgeContext): void {
  serve(computerAccessAvailability, { isAvailable: () => Boolean(computerAccess) });
  if (!computerAccess) return;

  serve(
    computerAccessChannels,
    {
      getState: () => computerAccess.getSettingsState(),
      requestEnable: () => computerAccess.requestEnable(),
      turnOff: () => computerAccess.turnOff(),
      // Anything but `true` counts as resuming, which the user has to confirm.
      setPaused: async (paused) =>
        paused === true ? void (await computerAccess.setPaused(true)) : computerAccess.confirmResume(),
      removeAlwaysAllow: (entry) => computerAccess.removeAlwaysAllow(normalizeAlwaysAllowKey(entry)),
      turnOffPhoneApproval: () => computerAccess.turnOffPhoneApproval(),
    },
    { refusal: "Computer access request denied." },
  );
}

/**
 * Builds a new key from the two fields, so anything else in the entry is dropped. The id needs at
 * least one character and keeps its blanks: " a " and "a" are different ids.
 */
function normalizeAlwaysAllowKey(value: unknown): AlwaysAllowKey {
  const invalid = "Invalid Always allow entry.";
  const { id, scope } = record(value, invalid);
  return {
    scope: oneOf(scope, ["forgebay", "project"], invalid),
    id: exactText(id, [1, Number.POSITIVE_INFINITY], invalid),
  };
}
