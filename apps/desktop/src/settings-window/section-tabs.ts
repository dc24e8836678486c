/*
 * Switches the settings page between its sections and tells the caller which settings the open
 * section covers. The active id is the only state: a click or a hidden development tab changes it
 * through `activate`, which updates buttons, panels and title before it notifies the caller. The
 * table of sections supplies the titles and the parts to reset.
 */
import type { DesktopSettingsSectionId } from "../settings/settings-state.ts";
import { findAll, findElement } from "./find-element.ts";
import type { SettingsPointer } from "./settings-pointer.ts";

interface SectionTab {
  title: string;
  /** How "Restore defaults" names the section, where that is not its title. */
  resetLabel?: string;
  /** The parts of the settings that "Restore defaults" resets. */
  pointers: readonly SettingsPointer[];
}

/**
 * The `Record` type makes the compiler demand an entry for each section id, so a new section can't
 * lack its title or pointers.
 */
const SECTION_TABS: Record<DesktopSettingsSectionId, SectionTab> = {
  appGeneral: { title: "General", pointers: ["/app/appearance", "/app/workbench"] },
  appDevOnly: { title: "Dev only", pointers: ["/app/general"] },
  appNotifications: {
    title: "Notifications",
    resetLabel: "App notifications",
    pointers: ["/app/notifications"],
  },
  appBrowser: { title: "Browser", pointers: ["/app/browser"] },
  terminalTypography: {
    title: "Typography",
    resetLabel: "Terminal typography",
    pointers: ["/terminal/appearance"],
  },
  terminalColors: { title: "Terminal colors", pointers: ["/terminal/colorScheme"] },
  terminalBehavior: { title: "Behavior", resetLabel: "Terminal behavior", pointers: ["/terminal/behavior"] },
};

/** The sidebar's buttons and the panel that each shows. */
export function createSectionTabs({ onActivated }: { onActivated: () => void }) {
  const buttons = findAll("button[data-tab]", HTMLButtonElement);
  const panels = findAll("[data-panel]", HTMLElement);
  const title = findElement("title", HTMLElement);
  let activeId: DesktopSettingsSectionId = "appGeneral";

  for (const button of buttons) button.addEventListener("click", () => activate(button.dataset.tab as typeof activeId));
  // This already calls `onActivated`, before the caller has received the returned object, so the
  // callback must not depend on that object yet.
  activate(activeId);
  return { getActive, showDevelopmentTab };

  function getActive() {
    const tab = SECTION_TABS[activeId];
    return { id: activeId, pointers: tab.pointers, resetLabel: tab.resetLabel ?? tab.title };
  }

  function activate(id: DesktopSettingsSectionId): void {
    activeId = id;
    for (const button of buttons) {
      if (button.dataset.tab === id) button.setAttribute("aria-current", "page");
      else button.removeAttribute("aria-current");
    }
    // Compares every panel, so several panels may share one section id and appear together.
    for (const panel of panels) panel.hidden = panel.dataset.panel !== id;
    title.textContent = SECTION_TABS[id].title;
    onActivated();
  }

  function showDevelopmentTab(isShown: boolean): void {
    for (const button of buttons) if (button.dataset.tab === "appDevOnly") button.hidden = !isShown;
    // Without this, the development panel would stay open with no visible button for it. Showing
    // the button again doesn't reopen the section.
    if (!isShown && activeId === "appDevOnly") activate("appGeneral");
  }
}
