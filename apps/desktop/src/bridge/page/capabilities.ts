/*
 * Builds the list by which a page learns what the client supports. Fixed names are joined by
 * others that depend on questions sent over `ipc` or on the `computerAccess` flag.
 */
import { codexTerminalChannels } from "../contract/codex-terminal.ts";
import { DESKTOP_EMBEDDED_IDE_CAPABILITY, embeddedIdeAvailability } from "../contract/embedded-ide.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

const ALWAYS = [
  "integrationOAuthCompletionHandoff",
  "mcpOauthCompanion",
  "awsIdentityCenterPkceLoopbackV2",
  "googleCloudPkceLoopbackV1",
  "projectPortForwardingPolicy",
  "projectInstanceTypeSelection",
  "desktopProjectRootEntrySelection",
  "stableLocalPreviewUrls",
  "stableLocalPreviewWakeOnRequest",
  "localhostOwnerV1",
  "claudeLoginSignInV1",
  "microphoneDictationV1",
  "publishedMediaDownloadsV1",
  "workspaceTransferDownloadsV1",
  // Tells the page not to check for updates itself.
  "desktopUpdaterSupervisedV1",
];

/** Lists what this client can do, by the names that the web application knows. */
export function createCapabilities(ipc: PageIpc, { computerAccess }: { computerAccess: boolean }) {
  // Picks a single channel, so that the object has just the question needed here.
  const codexTerminal = pageObject({ isAvailable: codexTerminalChannels.isAvailable }, ipc);
  const embeddedIde = pageObject(embeddedIdeAvailability, ipc);
  return {
    // Asks again at each call, so the terminal and IDE entries can change while the page lives,
    // whereas `computerAccess` stays as it was at creation.
    getCapabilities: (): string[] => [
      ...ALWAYS,
      ...(codexTerminal.isAvailable() ? ["codexLocalTerminalV1"] : []),
      ...(embeddedIde.isAvailable() ? [DESKTOP_EMBEDDED_IDE_CAPABILITY] : []),
      "remoteBrowserPasskeyForwarding",
      ...(computerAccess ? ["computerAccessV1"] : []),
    ],
  };
}
