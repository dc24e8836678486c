import { answering, missing } from "./operation.ts";

export const lifecycle = {
  requestAppQuit: missing<(request: { allowRelaunch: boolean; source: string }) => void>("Desktop quit unavailable."),
  requestAppRestart: answering<(request: { source: string }) => boolean>(false),
  handleDesktopSystemResume: missing<() => void>("Desktop system resume testing is unavailable."),
  handleDesktopSystemSuspend: missing<() => void>("Desktop system suspend testing is unavailable."),
};
