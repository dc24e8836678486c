import type { CodexTerminalOpenResult } from "../contract/codex-terminal.ts";
import type {
  AlwaysAllowKey,
  ComputerAccessConsent,
  ComputerAccessSettingsState,
} from "../contract/computer-access.ts";
import type {
  DesktopEmbeddedIdeBounds,
  DesktopEmbeddedIdeOcclusion,
  DesktopEmbeddedIdeState,
  DesktopEmbeddedIdeTarget,
} from "../contract/embedded-ide.ts";
import type { DesktopPasskeyTarget } from "../contract/passkey.ts";
import { answering, missing } from "./operation.ts";

/**
 * Thrown by all the terminal's operations but `isAvailable`, which answers false so that callers
 * can ask first.
 */
const NO_TERMINAL = "Codex Terminal is unavailable in this desktop build.";

/** Checks what it is sent itself. */
export const codexTerminal = {
  isAvailable: answering<() => boolean>(false),
  open: missing<(request: unknown) => Promise<CodexTerminalOpenResult>>(NO_TERMINAL),
  input: missing<(request: unknown) => unknown>(NO_TERMINAL),
  resize: missing<(request: unknown) => unknown>(NO_TERMINAL),
  detach: missing<(request: unknown) => unknown>(NO_TERMINAL),
  close: missing<(request: unknown) => unknown>(NO_TERMINAL),
  closeThread: missing<(request: unknown) => unknown>(NO_TERMINAL),
  closeAll: missing<() => unknown>(NO_TERMINAL),
};

export const passkeyBroker = {
  setTarget: missing<(target: DesktopPasskeyTarget | null) => void>("Desktop passkey forwarding unavailable."),
};

/**
 * Lets an implementation answer at once or later; `await` handles both.
 */
type IdeState = Promise<DesktopEmbeddedIdeState> | DesktopEmbeddedIdeState;

/** Only a shell that can lay one page over another has it. */
export interface EmbeddedIde {
  /**
   * A second test after the one for null: the component can exist and still answer false.
   */
  isAvailable(): boolean;
  show(request: { target: DesktopEmbeddedIdeTarget; bounds: DesktopEmbeddedIdeBounds }): IdeState;
  setBounds(bounds: DesktopEmbeddedIdeBounds): IdeState;
  setOcclusion(occlusion: DesktopEmbeddedIdeOcclusion): IdeState;
  focus(): boolean;
  reload(): boolean;
  park(): IdeState;
  dispose(): IdeState;
}

/** Only some builds have it. */
export interface ComputerAccess {
  getSettingsState(): Promise<ComputerAccessSettingsState>;
  requestEnable(): Promise<ComputerAccessConsent>;
  turnOff(): Promise<void>;
  /**
   * Accepts only `true`, so a caller can't resume through it and has to go through
   * `confirmResume`, which reports a consent.
   */
  setPaused(paused: true): Promise<void>;
  confirmResume(): Promise<ComputerAccessConsent>;
  removeAlwaysAllow(entry: AlwaysAllowKey): Promise<void>;
  turnOffPhoneApproval(): Promise<void>;
}
