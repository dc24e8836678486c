/** What a run knows about its own end. There is no way back: nothing here is cleared but a failed restart. */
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
