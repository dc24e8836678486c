import { setUploadProgressState } from "../state/upload-progress.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import type { BundleUploadProgress } from "./transport/create-upload-progress-reporter.ts";

export const RECONNECTING_MESSAGE = "Connection interrupted. Reconnecting…";

/** Shows an interruption once, however many attempts it takes, and then its end. */
export function createUploadRetryHandlers(upload: BundleUpload, uploadingMessage: string) {
  return {
    onRetry: () => replaceMessage((message) => message !== RECONNECTING_MESSAGE, RECONNECTING_MESSAGE),
    onRecovered: () => replaceMessage((message) => message === RECONNECTING_MESSAGE, uploadingMessage),
  };

  async function replaceMessage(isOutdated: (message: string | null) => boolean, message: string): Promise<void> {
    if (!isOutdated((await upload.requireState()).currentMessage)) return;
    await upload.changeState((state) => {
      state.currentMessage = message;
    });
  }
}

/** Shows pages the upload's progress without saving it: after a restart, only what storage has received counts. */
export function createProgressListener({ describeState, emit, requireState, withStateMutation }: BundleUpload) {
  return ({ confirmedBytes, totalBytes, transferringBytes }: BundleUploadProgress) =>
    withStateMutation(async () => {
      const state = await requireState();
      setUploadProgressState({ confirmedBytes, totalBytes, transferringBytes, upload: state.upload });
      emit(describeState(state));
    });
}
