/*
 * Joins the pieces of the application menu: it reads the current state from the updater, the debug
 * options and the client, adds what the page has reported, and sets a menu built from all of it.
 * The reported machine and the support state are held here; everything else is read again at each
 * build. Each update stores its value first and then refreshes, so the new menu shows it. Before
 * the platform is ready a refresh does nothing, and someone has to call the build once it is.
 */
import type { DesktopSelectedForgebayState } from "../bridge/contract/forgebay.ts";
import type { SupportImpersonationMenuState } from "../bridge/contract/shell.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformMenuClass } from "../platform/menus.ts";
import { type ApplicationMenuActionDeps, createApplicationMenuActions } from "./application-menu-actions.ts";
import type { SelectedForgebayMenuState } from "./application-menu-options.ts";
import { buildApplicationMenuTemplate } from "./application-menu-template.ts";

export interface ApplicationMenuDeps extends ApplicationMenuActionDeps {
  app: Pick<PlatformApp, "getName" | "isReady">;
  getSelectedAlias(): string | null;
  Menu: PlatformMenuClass;
  platform?: NodeJS.Platform;
}

/**
 * Shared as the empty state. It is only replaced or copied, never changed in place.
 */
const NO_MACHINE: SelectedForgebayMenuState = {
  alias: null,
  powerState: null,
  provider: null,
  resetTargetInstanceId: null,
  resetTargetLabel: null,
};

export type ApplicationMenu = ReturnType<typeof createApplicationMenu>;

/** Keeps what only the page knows, and replaces the whole menu whenever something that it shows has changed. */
export function createApplicationMenu(deps: ApplicationMenuDeps) {
  const { app, debugOptions, getSelectedAlias, Menu, platform = process.platform, updater } = deps;
  const actions = createApplicationMenuActions(deps);
  let selectedForgebay = NO_MACHINE;
  let supportImpersonation: SupportImpersonationMenuState | null = null;

  return {
    buildApplicationMenu,
    refreshApplicationMenu,
    syncSelectedForgebayMenuAlias,
    updateSelectedForgebayMenuState,
    updateSupportImpersonationMenuState,
  };

  function buildApplicationMenu(): void {
    // The actions are spread first, so the line below can take away the update check when the
    // updater is unavailable, which removes its item. Debug choices that are still null count as
    // off here, while the debug options keep them as null.
    const template = buildApplicationMenuTemplate({
      ...actions,
      onCheckForUpdates: updater.isAvailable() ? actions.onCheckForUpdates : undefined,
      appName: app.getName(),
      desktopDebugLogCategories: debugOptions.getDesktopDebugLogCategories() ?? [],
      desktopUpdaterPhase: updater.getState().phase,
      platform,
      rendererDebugMenuItems: debugOptions.getRendererDebugMenuItems(),
      selectedForgebayAlias: getSelectedAlias(),
      selectedForgebayState: selectedForgebay,
      supportImpersonationState: supportImpersonation,
      transcriptProvenanceDebugEnabled: debugOptions.getTranscriptProvenanceDebugEnabled() === true,
    });
    // Setting replaces the whole menu, so nothing from an earlier template has to be updated or
    // removed.
    Menu.setApplicationMenu(Menu.buildFromTemplate(template));
  }

  /** The platform takes no menu before it is ready; the first one then shows everything known so far. */
  function refreshApplicationMenu(): void {
    if (app.isReady()) buildApplicationMenu();
  }

  function syncSelectedForgebayMenuAlias(alias: string): void {
    // A blank alias becomes null. The template then falls back to the client's alias, so the menu
    // may still name a machine.
    const next = alias.trim() || null;
    // If the page only repeats the alias, what it said about that machine before is still valid.
    if (next === selectedForgebay.alias) return;
    // The old machine's instance must not stay beside a new alias, or a reset could be aimed at
    // the wrong one. With provider and power state null, reset and reboot stay disabled until the
    // page describes the new machine.
    selectedForgebay = { ...NO_MACHINE, alias: next };
    refreshApplicationMenu();
  }

  function updateSelectedForgebayMenuState(state: DesktopSelectedForgebayState | null): void {
    // Replaces all fields together, so none of the previous report remains; null clears the
    // machine.
    selectedForgebay = state ?? NO_MACHINE;
    refreshApplicationMenu();
  }

  function updateSupportImpersonationMenuState(state: SupportImpersonationMenuState | null): void {
    supportImpersonation = state;
    refreshApplicationMenu();
  }
}
