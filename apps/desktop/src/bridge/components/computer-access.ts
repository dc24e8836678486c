import type {
  AlwaysAllowKey,
  ComputerAccessConsent,
  ComputerAccessSettingsState,
} from "../../computer-access/computer-access-settings-state.ts";

/** Only some builds have it. */
export interface ComputerAccess {
  getSettingsState: () => Promise<ComputerAccessSettingsState>;
  requestEnable: () => Promise<ComputerAccessConsent>;
  turnOff: () => Promise<void>;
  setPaused: (paused: true) => Promise<void>;
  confirmResume: () => Promise<ComputerAccessConsent>;
  removeAlwaysAllow: (entry: AlwaysAllowKey) => Promise<void>;
  turnOffPhoneApproval: () => Promise<void>;
}
