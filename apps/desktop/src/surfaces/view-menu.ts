import { DESKTOP_DEBUG_LOG_CATEGORIES, type DesktopDebugLogCategory } from "../bridge/contract/shell.ts";
import type { MenuItemTemplate } from "../platform/menus.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { ApplicationMenuOptions } from "./application-menu-options.ts";
import { actionItem, checkboxItem, SEPARATOR } from "./menu-items.ts";

const DEBUG_LOG_LABELS: Record<DesktopDebugLogCategory, string> = {
  workbench: "Enable Workbench Logs",
  composer: "Enable Composer Logs",
  daemon: "Enable Daemon Logs",
  disconnects: "Enable Disconnect Logs",
  "user-actions": "Enable User Action Logs",
};

export function buildViewMenuTemplate(options: ApplicationMenuOptions): MenuItemTemplate[] {
  const { onForceReloadWindow, onReloadWindow, onZoomWindow, platform } = options;
  const isMac = platform === "darwin";
  const toolWindows = buildPageItems(options, "toolWindows");
  return [
    {
      label: "Reload",
      accelerator: isMac ? "Command+R" : "Ctrl+R",
      click: (_item, window?: PlatformWindow) => onReloadWindow?.(window ?? null),
    },
    {
      label: "Force Reload",
      accelerator: isMac ? "Shift+Command+R" : "Ctrl+Shift+R",
      click: (_item, window?: PlatformWindow) => onForceReloadWindow?.(window ?? null),
    },
    SEPARATOR,
    ...buildZoomMenuTemplate(onZoomWindow),
    SEPARATOR,
    ...(toolWindows.length > 0 ? [{ label: "Tool Windows", submenu: toolWindows }, SEPARATOR] : []),
    { label: "Diagnostics", submenu: buildDiagnosticsTemplate(options) },
  ];
}

/** Not the platform's own zoom items: those change the zoom without notifying the main process. */
function buildZoomMenuTemplate(onZoomWindow: ApplicationMenuOptions["onZoomWindow"]): MenuItemTemplate[] {
  return [
    { label: "Actual Size", accelerator: "CommandOrControl+0", click: () => onZoomWindow?.("reset") },
    { label: "Zoom In", accelerator: "CommandOrControl+Plus", click: () => onZoomWindow?.("in") },
    { label: "Zoom Out", accelerator: "CommandOrControl+-", click: () => onZoomWindow?.("out") },
  ];
}

function buildDiagnosticsTemplate(options: ApplicationMenuOptions): MenuItemTemplate[] {
  const { onOpenSupportImpersonation, onSetDesktopDebugLogCategoryEnabled: setCategory } = options;
  const { supportImpersonationState: support } = options;
  const supportLabel = support?.isActive ? "Switch Support Session…" : "Open Support Session…";
  return [
    ...(support?.canImpersonate ? [actionItem(supportLabel, onOpenSupportImpersonation), SEPARATOR] : []),
    checkboxItem(
      "Show Transcript Provenance",
      options.transcriptProvenanceDebugEnabled,
      options.onSetTranscriptProvenanceDebugEnabled,
    ),
    ...buildPageItems(options, "diagnostics"),
    SEPARATOR,
    ...DESKTOP_DEBUG_LOG_CATEGORIES.map((category) =>
      checkboxItem(
        DEBUG_LOG_LABELS[category],
        options.desktopDebugLogCategories.includes(category),
        setCategory && ((enabled) => setCategory(category, enabled)),
      ),
    ),
    SEPARATOR,
    {
      role: "toggleDevTools",
      label: "Toggle Developer Tools",
      accelerator: options.platform === "darwin" ? "Alt+Command+I" : "Ctrl+Shift+I",
    },
  ];
}

/** The switches that the page asked for. */
function buildPageItems(
  { onToggleRendererDebugMenuItem: toggle, rendererDebugMenuItems }: ApplicationMenuOptions,
  group: "diagnostics" | "toolWindows",
): MenuItemTemplate[] {
  return rendererDebugMenuItems
    .filter((item) => item.group === group)
    .map(({ checked, enabled, id, label }) =>
      checkboxItem(label, checked, enabled && toggle && ((next) => toggle(id, next))),
    );
}
