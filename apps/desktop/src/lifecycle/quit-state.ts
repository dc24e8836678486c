/** The state of the client's quit. Nothing in it is reset, except `restartRequestedOnQuit` when a restart fails. */
export interface QuitState {
  quitRequested: boolean;
  quitPreparationComplete: boolean;
  updateInstallRequestedOnQuit: boolean;
  restartRequestedOnQuit: boolean;
  /** The first request; later ones don't replace it. */
  lastQuitRequest: { source: string; startedAtMs: number } | null;
}

export function createQuitState(): QuitState {
  return {
    quitRequested: false,
    quitPreparationComplete: false,
    updateInstallRequestedOnQuit: false,
    restartRequestedOnQuit: false,
    lastQuitRequest: null,
  };
}
