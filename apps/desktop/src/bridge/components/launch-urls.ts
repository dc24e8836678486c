import { answering } from "./operation.ts";

export const launchUrls = {
  /** Opens the app's own links to MCP servers in the main window. Returns false for every other URL. */
  openDesktopMcpHandoff: answering<(url: unknown) => boolean>(false),
};
