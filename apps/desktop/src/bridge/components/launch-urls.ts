import { answering } from "./operation.ts";

export const launchUrls = {
  /** Whether the URL was a hand-off link of the app's own, which the main window now follows. */
  openDesktopMcpHandoff: answering<(url: unknown) => boolean>(false),
};
