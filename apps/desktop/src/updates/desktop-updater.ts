import { LOG_TAG } from "./log-tag.ts";

export type DesktopUpdaterPhase =
  "checking" | "downloading" | "error" | "idle" | "installing" | "ready" | "unavailable";

/** What the menu and the page show about updates. Immutable: each change publishes a new object. */
export interface DesktopUpdaterState {
  readonly checkedAtMs: number | null;
  /** Whether this client can update itself. */
  readonly isSupported: boolean;
  /** A text for the user, never empty. */
  readonly message: string | null;
  readonly phase: DesktopUpdaterPhase;
  readonly releaseNotesUrl: string | null;
  /** Shell command with which the user updates a client that the system's package manager installed. */
  readonly systemUpdateCommand: string | null;
  readonly updateDisplayVersion: string | null;
  readonly updateVersion: string | null;
}

export type DesktopUpdaterListener = (state: DesktopUpdaterState) => void;

export interface DesktopUpdater {
  /** Requests a check now; returns whether that was possible. */
  checkNow(): boolean;
  getState(): DesktopUpdaterState;
  handleSystemResume(): void;
  handleSystemSuspend(): void;
  isAvailable(): boolean;
  /** Hands a ready update over for installation, and stops the updater; a second call does nothing. */
  prepareForQuit(): void;
  /** Asks that the coming quit install the ready update and start the app again; false when none is ready. */
  requestQuitAndInstall(): boolean;
  /** Calls the listener with each new state, not with the current one. Returns a function that unsubscribes. */
  subscribe(listener: DesktopUpdaterListener): () => void;
  /** Starts the regular checks; a second call does nothing. */
  start(): void;
  stop(): void;
}

export const UNAVAILABLE_UPDATER_STATE: DesktopUpdaterState = {
  checkedAtMs: null,
  isSupported: false,
  message: null,
  phase: "unavailable",
  releaseNotesUrl: null,
  systemUpdateCommand: null,
  updateDisplayVersion: null,
  updateVersion: null,
};

/** For a client that can't update itself. */
export function createUnavailableDesktopUpdater(state = UNAVAILABLE_UPDATER_STATE): DesktopUpdater {
  const doNothing = () => {};
  return {
    checkNow: () => false,
    getState: () => state,
    handleSystemResume: doNothing,
    handleSystemSuspend: doNothing,
    isAvailable: () => false,
    prepareForQuit() {
      console.info(LOG_TAG, "desktop updater prepareForQuit skipped");
    },
    requestQuitAndInstall() {
      console.warn(LOG_TAG, "desktop updater install rejected", { phase: state.phase });
      return false;
    },
    subscribe(listener) {
      assertUpdaterListener(listener);
      return doNothing;
    },
    start: doNothing,
    stop: doNothing,
  };
}

export function assertUpdaterListener(listener: unknown): void {
  if (typeof listener !== "function") throw new Error("Desktop updater subscriptions require a function.");
}
