/*
 * Describes the operations behind the computer access settings, from reading their state to
 * enabling, pausing and turning off.
 */
import type {
  AlwaysAllowKey,
  ComputerAccessConsent,
  ComputerAccessSettingsState,
} from "../../computer-access/computer-access-settings-state.ts";

/** Installed clients have this component only on macOS. */
export interface ComputerAccess {
  getSettingsState: () => Promise<ComputerAccessSettingsState>;
  requestEnable: () => Promise<ComputerAccessConsent>;
  turnOff: () => Promise<void>;
  /**
   * Accepts only true: resuming goes through confirmResume, which answers with a consent result.
   */
  setPaused: (paused: true) => Promise<void>;
  confirmResume: () => Promise<ComputerAccessConsent>;
  removeAlwaysAllow: (entry: AlwaysAllowKey) => Promise<void>;
  turnOffPhoneApproval: () => Promise<void>;
}
