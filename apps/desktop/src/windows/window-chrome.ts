import type { DesktopWindowChromeState } from "../bridge/contract/shell.ts";

export interface MainWindowChromeOptions {
  titleBarStyle: DesktopWindowChromeState["titleBarStyle"];
  /** Where the close, minimise and zoom buttons stand, in window points; null if the platform draws the title bar. */
  trafficLightPosition: { x: number; y: number } | null;
  leadingInsetWidth: number;
  forceWindowButtonVisibility: boolean;
}

const MAC_BUTTON_OFFSET = 16;
const MAC_BUTTONS_WIDTH = 56;
const PAGE_TITLE_BAR_HEIGHT = 44;

export function resolveMainWindowChromeOptions(platform: NodeJS.Platform, zoomFactor: number): MainWindowChromeOptions {
  if (platform !== "darwin") {
    return {
      titleBarStyle: "default",
      trafficLightPosition: null,
      leadingInsetWidth: 0,
      forceWindowButtonVisibility: false,
    };
  }
  return {
    titleBarStyle: "hiddenInset",
    // The page's title bar grows with the zoom, but the buttons don't: centres them in it vertically.
    trafficLightPosition: {
      x: Math.round(MAC_BUTTON_OFFSET * zoomFactor),
      y: Math.round(MAC_BUTTON_OFFSET + ((zoomFactor - 1) * PAGE_TITLE_BAR_HEIGHT) / 2),
    },
    leadingInsetWidth: MAC_BUTTONS_WIDTH,
    forceWindowButtonVisibility: true,
  };
}

export function buildDesktopWindowChromeState(
  platform: NodeJS.Platform,
  { isDevApp = false, zoomFactor }: { isDevApp?: boolean; zoomFactor: number },
): DesktopWindowChromeState {
  const { titleBarStyle, leadingInsetWidth } = resolveMainWindowChromeOptions(platform, zoomFactor);
  return { isDevApp, platform, titleBarStyle, leadingInsetWidth, zoomFactor };
}
