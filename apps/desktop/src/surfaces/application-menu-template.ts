/*
 * Turns one set of options into the complete menu template, without keeping any state, so the same
 * options give the same structure. It first settles which alias counts, then builds the items for
 * the application and for files, and finally arranges them by platform. macOS gets a menu named
 * after the application, while elsewhere those items go at the end of File. An action that is
 * missing or not allowed becomes a falsy value, which disables its item but leaves it in place.
 */
import type { MenuItemTemplate } from "../platform/menus.ts";
import type { DesktopUpdaterPhase } from "../updates/desktop-updater.ts";
import type { ApplicationMenuOptions } from "./application-menu-options.ts";
import { buildEditMenuTemplate } from "./edit-menu.ts";
import { buildMachineMenuTemplate } from "./machine-menu.ts";
import { actionItem, SEPARATOR } from "./menu-items.ts";
import { buildViewMenuTemplate } from "./view-menu.ts";

/**
 * The whole menu. Command or Control with N, P or Shift+F must stay free, on macOS also Command+W: the page uses them,
 * and a menu would take the key press before the page sees it.
 */
export function buildApplicationMenuTemplate(options: ApplicationMenuOptions): MenuItemTemplate[] {
  const { appName, onConfigureAgents, onDeleteSelectedProject, onOpenProjectSettings, onSignOut, platform } = options;
  const isMac = platform === "darwin";
  const { provider } = options.selectedForgebayState;
  // The page's word comes first, and the client's own alias only fills in while the page has named
  // none.
  const alias = options.selectedForgebayState.alias ?? options.selectedForgebayAlias;

  const applicationItems = [
    actionItem("Project Settings…", alias && onOpenProjectSettings),
    { ...actionItem("Settings…", options.onOpenSettings), ...(isMac && { accelerator: "Cmd+," }) },
    actionItem("Configure Agents…", onConfigureAgents),
    ...buildUpdateItem(options),
    actionItem("Sign Out", onSignOut),
    SEPARATOR,
  ];
  // Holds the callback itself or something falsy. The provider comes only from the page, so a
  // project known just by the client's alias can't be deleted from here.
  const canDelete = alias && provider === "e2b" && onDeleteSelectedProject;
  const fileItems = [
    actionItem("Show Workbench", options.onShowWorkbench),
    SEPARATOR,
    actionItem("New Project…", options.onNewProject),
    actionItem("Delete This Project…", canDelete && (() => onDeleteSelectedProject({ alias }))),
    SEPARATOR,
  ];
  // These follow in the same order on every platform; only the menus before them differ.
  const sharedMenus: MenuItemTemplate[] = [
    { label: "Edit", submenu: buildEditMenuTemplate(platform) },
    { label: "View", submenu: buildViewMenuTemplate(options) },
    { label: "Machine", submenu: buildMachineMenuTemplate(alias, options) },
    { role: "windowMenu" },
  ];
  if (!isMac) {
    return [{ label: "File", submenu: [...fileItems, ...applicationItems, buildQuitItem(options)] }, ...sharedMenus];
  }

  const applicationMenu: MenuItemTemplate[] = [
    { role: "about" },
    SEPARATOR,
    ...applicationItems,
    { role: "services" },
    SEPARATOR,
    { role: "hide" },
    { role: "hideOthers" },
    { role: "unhide" },
    SEPARATOR,
    buildQuitItem(options),
  ];
  return [
    { label: appName, submenu: applicationMenu },
    // The empty accelerator removes the platform's default, Command+W, which the page uses.
    { label: "File", submenu: [...fileItems, { role: "close", accelerator: "" }] },
    ...sharedMenus,
  ];
}

function buildUpdateItem({
  desktopUpdaterPhase: phase,
  onCheckForUpdates,
  onQuitAndInstallUpdate,
}: ApplicationMenuOptions): MenuItemTemplate[] {
  // This comes before the phase is looked at, so without a way to check, even a finished update
  // isn't offered.
  if (!onCheckForUpdates) return [];
  if (phase === "ready" && onQuitAndInstallUpdate) return [actionItem("Restart to Update…", onQuitAndInstallUpdate)];
  const busyLabel = BUSY_UPDATER_LABELS[phase];
  // A busy phase gives its label with no action, so the item shows progress and can't start a
  // second check. Any phase without such a label, such as "error", offers the check.
  return [busyLabel ? actionItem(busyLabel, null) : actionItem("Check for Updates…", onCheckForUpdates)];
}

const BUSY_UPDATER_LABELS: Partial<Record<DesktopUpdaterPhase, string>> = {
  checking: "Checking for Updates…",
  downloading: "Downloading Update…",
  installing: "Installing Update…",
};

function buildQuitItem({ appName, onQuit, platform }: ApplicationMenuOptions): MenuItemTemplate {
  // The platform's role brings its own label and behaviour, so the name and shortcut below are
  // needed only for an item with its own action.
  if (!onQuit) return { role: "quit" };
  if (platform !== "darwin") return actionItem("Quit", onQuit);
  return { ...actionItem(`Quit ${appName}`, onQuit), accelerator: "Command+Q" };
}
