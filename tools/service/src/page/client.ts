/*
 * Gives the page's modules typed access to the objects that the desktop client defines on the
 * global scope. `client` is `globalThis` under another type, so nothing is created or checked at
 * run time, and `Partial` makes callers deal with a missing object, usually with `?.`. The imports
 * and re-exports are types only, so they load none of the desktop application's code.
 */
import type { DesktopPageObjects } from "../../../../apps/desktop/src/bridge/page/create-page-objects.ts";

export type { DesktopAgentAuthProgressEvent } from "../../../../apps/desktop/src/agent-auth/codex/desktop-agent-auth-progress-event.ts";
export type {
  PickedAttachment,
  PickedAttachmentBatch,
} from "../../../../apps/desktop/src/bridge/contract/attachments.ts";
export type {
  CodexTerminalEvent,
  CodexTerminalOpenResponse,
  CodexTerminalOpenResult,
} from "../../../../apps/desktop/src/bridge/contract/codex-terminal.ts";
export type { DesktopEmbeddedIdeState } from "../../../../apps/desktop/src/bridge/contract/embedded-ide.ts";
export type { AgentAuthRefreshQuery } from "../../../../apps/desktop/src/bridge/contract/onboarding.ts";
export type {
  DesktopPortEntryStatus,
  LocalPreviewRouteStatus,
  SelectedPortState,
} from "../../../../apps/desktop/src/bridge/contract/port-state.ts";
export type { DesktopDebugLogCategory } from "../../../../apps/desktop/src/bridge/contract/shell.ts";
export type { ComputerAccessSettingsState } from "../../../../apps/desktop/src/computer-access/computer-access-settings-state.ts";
export type { DesktopSettingsState } from "../../../../apps/desktop/src/settings/settings-state.ts";
/**
 * Separate from the import because `client` below needs the type, too: an `export type … from`
 * would not bring the name into this module's scope.
 */
export type { DesktopPageObjects };

/** What the desktop client offers this page. An ordinary browser has none of it. */
export const client = globalThis as unknown as Partial<DesktopPageObjects>;
