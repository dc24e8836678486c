import type {
  AlwaysAllowKey,
  ComputerAccessConsent,
  ComputerAccessSettingsState,
} from "../../computer-access/computer-access-settings-state.ts";
import { event, request, yesOrNo } from "./channel.ts";
import { nothing } from "./event-readers.ts";

export const computerAccessAvailability = { isAvailable: yesOrNo("desktop-computer-access:is-available") };

/**
 * `desktopComputerAccess`: pages can read the state and reduce access. To widen it, the user has to confirm in the
 * client's own windows.
 */
export const computerAccessChannels = {
  getState: request<() => ComputerAccessSettingsState>("desktop-computer-access:get-state"),
  requestEnable: request<() => ComputerAccessConsent>("desktop-computer-access:request-enable"),
  turnOff: request<() => void>("desktop-computer-access:turn-off"),
  setPaused: request<(paused: boolean) => ComputerAccessConsent | undefined>("desktop-computer-access:set-paused", 1),
  removeAlwaysAllow: request<(entry: AlwaysAllowKey) => void>("desktop-computer-access:remove-always-allow", 1),
  turnOffPhoneApproval: request<() => void>("desktop-computer-access:turn-off-phone-approval"),
  subscribe: event("desktop-computer-access:changed", nothing),
};
