import type { FitAddon } from "@xterm/addon-fit";
import type { Terminal } from "@xterm/xterm";
import type { TerminalColorScheme } from "../settings/color-schemes.ts";
import type { DesktopTerminalSettings } from "../settings/desktop-settings.ts";
import type { DesktopSettingsBridge } from "./bridge.ts";
import { findElement } from "./find-element.ts";
import { loadPageScript } from "./load-page-script.ts";
import { buildPreviewTerminalOptions, withSchemeBackgroundOverride } from "./preview-options.ts";

export interface TerminalWidget {
  FitAddon: typeof FitAddon;
  Terminal: typeof Terminal;
}

const PREVIEW_ROWS = 5;
const STYLESHEET_ID = "terminalWidgetStylesheet";
/**
 * Escape sequences that start each drawing. They reset the terminal after the pending writes of an earlier drawing, and
 * cut off long lines, which would otherwise wrap and push the first ones out of sight. They also select the normal
 * screen: this shows the cursor, which the widget hides until a terminal is used.
 */
const PREPARE = "\x1bc\x1b[?7l\x1b[?47l";
const PREVIEW_SAMPLE_LINES = [
  "~/sandbox % npm test",
  "\x1b[92mPASS  desktop-settings.test.ts\x1b[0m",
  "Session attached to machine",
  "\x1b[94mcodex: waiting for input\x1b[0m",
  "\x1b[90mconnected • 120x34\x1b[0m",
];

/** Loads the same widget that the main window's terminals use; it ships beside the page. */
export async function loadPreviewTerminalModules(
  bridge: Pick<DesktopSettingsBridge, "getPreviewAssets">,
): Promise<TerminalWidget> {
  const assets = await bridge.getPreviewAssets();
  if (!assets?.addonFitModuleUrl || !assets.xtermCssUrl || !assets.xtermModuleUrl) {
    throw new Error("Terminal preview assets are unavailable.");
  }
  if (!document.getElementById(STYLESHEET_ID)) {
    document.head.append(
      Object.assign(document.createElement("link"), { id: STYLESHEET_ID, rel: "stylesheet", href: assets.xtermCssUrl }),
    );
  }
  const { FitAddon } = await loadPageScript<TerminalWidget>(assets.addonFitModuleUrl);
  const { Terminal } = await loadPageScript<TerminalWidget>(assets.xtermModuleUrl);
  return { FitAddon, Terminal };
}

/** A small live terminal in one area of the page, built when the area is first seen. */
export function createTerminalPreview(areaId: string) {
  const area = findElement(areaId, HTMLElement);
  let view: ReturnType<typeof buildView> | undefined;
  return { draw };

  function draw(
    widget: TerminalWidget | undefined,
    scheme: TerminalColorScheme | undefined,
    settings: DesktopTerminalSettings,
  ): void {
    if (!widget || !scheme || !isDisplayed(area)) return;
    view ??= buildView(area, widget);
    const { fit, frame, name, swatches, terminal } = view;
    const shown = withSchemeBackgroundOverride(scheme, settings.colorScheme.backgroundOverrides);
    name.textContent = shown.name;
    frame.style.background = shown.background;
    frame.style.color = shown.foreground;
    frame.classList.toggle("blinking", settings.appearance.cursorBlink);
    for (const [index, swatch] of swatches.entries()) swatch.style.background = shown.ansi[index] ?? "#000000";

    terminal.options = buildPreviewTerminalOptions(shown, settings);
    fit();
    // Large type leaves room for fewer lines: the first ones stay.
    const lines = PREVIEW_SAMPLE_LINES.slice(0, terminal.rows);
    terminal.write(`${PREPARE}${lines.join("\r\n")}`, () => terminal.scrollToTop());
    terminal.blur();
  }
}

function buildView(area: HTMLElement, widget: TerminalWidget) {
  const frame = element("preview-frame");
  const bar = element("preview-bar");
  const name = document.createElement("span");
  const product = document.createElement("span");
  const body = element("preview-terminal");
  const swatchRow = element("preview-swatches");
  const swatches = Array.from({ length: 16 }, () => document.createElement("span"));
  product.textContent = "orvane";
  body.ariaHidden = "true";
  bar.append(name, product);
  swatchRow.append(...swatches);
  frame.append(bar, body, swatchRow);
  area.replaceChildren(frame);

  const terminal = new widget.Terminal({
    allowTransparency: true,
    cols: 2,
    convertEol: true,
    disableStdin: true,
    rows: PREVIEW_ROWS,
    scrollback: 0,
  });
  const fitAddon = new widget.FitAddon();
  terminal.loadAddon(fitAddon);
  terminal.open(body);
  if (terminal.textarea) terminal.textarea.tabIndex = -1;
  const fit = () => {
    if (isDisplayed(body)) fitAddon.fit();
  };
  new ResizeObserver(fit).observe(body);
  return { fit, frame, name, swatches, terminal };
}

function element(className: string): HTMLElement {
  return Object.assign(document.createElement("div"), { className });
}

function isDisplayed(target: HTMLElement): boolean {
  return target.getClientRects().length > 0;
}
