import { agentAuth } from "./agent-auth.ts";
import { applicationMenu } from "./application-menu.ts";
import { attachments } from "./attachments.ts";
import { authStorage } from "./auth-storage.ts";
import { awsIdentityCenter } from "./aws-identity-center.ts";
import { browserSignIn } from "./browser-sign-in.ts";
import { codexTerminal } from "./codex-terminal.ts";
import type { ComputerAccess } from "./computer-access.ts";
import { controlPlaneClient } from "./control-plane-client.ts";
import { crashReporting } from "./crash-reporting.ts";
import { debugOptions } from "./debug-options.ts";
import { destroyedProjects } from "./destroyed-projects.ts";
import type { EmbeddedIde } from "./embedded-ide.ts";
import { externalOpener } from "./external-opener.ts";
import { googleCloud } from "./google-cloud.ts";
import { launchUrls } from "./launch-urls.ts";
import { lifecycle } from "./lifecycle.ts";
import { localPrep } from "./local-prep.ts";
import { mainWindowServices } from "./main-window-services.ts";
import { mcpOauth } from "./mcp-oauth.ts";
import { notifications } from "./notifications.ts";
import { onboardingStore } from "./onboarding-store.ts";
import { passkeyBroker } from "./passkey-broker.ts";
import { forwardedPorts, localhostOwner, localPreviews, mcpCallbackHolds, selectedPorts } from "./ports.ts";
import { projectSelection } from "./project-selection.ts";
import { selectedAlias } from "./selected-alias.ts";
import { settings } from "./settings.ts";
import { terminalContextMenu } from "./terminal-context-menu.ts";
import { tray } from "./tray.ts";
import { unreadBadge } from "./unread-badge.ts";
import { updater } from "./updater.ts";
import { userActivity } from "./user-activity.ts";
import { windows } from "./windows.ts";

/** What pages get for each component that the client lacks. */
export const standIns = {
  agentAuth,
  applicationMenu,
  attachments,
  authStorage,
  awsIdentityCenter,
  browserSignIn,
  codexTerminal,
  controlPlaneClient,
  crashReporting,
  debugOptions,
  destroyedProjects,
  externalOpener,
  forwardedPorts,
  googleCloud,
  launchUrls,
  lifecycle,
  localhostOwner,
  localPrep,
  localPreviews,
  mainWindowServices,
  mcpCallbackHolds,
  mcpOauth,
  notifications,
  onboardingStore,
  passkeyBroker,
  projectSelection,
  selectedAlias,
  selectedPorts,
  settings,
  terminalContextMenu,
  tray,
  unreadBadge,
  updater,
  userActivity,
  windows,
};

/** Optional components. Pages can tell whether the client has them. */
interface Features {
  /**
   * Undefined and null both mean that the client lacks it, so a handler must check before it
   * calls.
   */
  computerAccess?: ComputerAccess | null;
  embeddedIde?: EmbeddedIde | null;
}

/** The components that handlers can call. Stand-ins take the place of those that the client lacks. */
export type Components = typeof standIns & Features;

/** The components that a client has, each with all its operations. */
export type SuppliedComponents = Partial<Components>;

export function completeComponents(supplied: SuppliedComponents): Components {
  return { ...standIns, ...supplied };
}
