import type { Terminal } from "@xterm/xterm";
import { clientMethod } from "./client-objects.ts";
import { el } from "./dom.ts";
import { buildTerminalOptions, type TerminalBehavior, type TerminalSettingsState } from "./terminal-settings.ts";

export interface TerminalScreen {
  terminal: Terminal;
  /** Puts the screen into a place, which it fills, and has it take the keys. */
  showIn(place: HTMLElement): void;
}

type MenuChoice =
  | { action: "clear" | "copy" | "dismissed" | "select_all" }
  | { action: "paste"; text: string }
  | { action: "paste_image"; base64: string };

/** A terminal that looks, rings and offers its menu as the desktop client's settings say. `onPicture` hears of pasted ones. */
export async function createTerminalScreen(
  place: HTMLElement,
  onPicture: (picture: { size: number }) => void,
): Promise<TerminalScreen> {
  const [{ Terminal }, { FitAddon }] = await Promise.all([import("@xterm/xterm"), import("@xterm/addon-fit")]);
  const terminal = new Terminal();
  const addon = new FitAddon();
  const frame = el("div", { class: "terminal-frame" });
  const host = el("div", { class: "terminal-screen" }, frame);
  let behavior: TerminalBehavior | undefined;
  place.append(host);
  terminal.loadAddon(addon);
  terminal.open(frame);
  // It takes all keys, Tab among them. This one leads out.
  terminal.attachCustomKeyEventHandler(({ key }) => key !== "F6");
  if (terminal.textarea) terminal.textarea.ariaLabel = "Terminal, F6 leaves it";
  // Out of the page it has no size to fit.
  const fit = () => host.isConnected && addon.fit();
  new ResizeObserver(fit).observe(host);

  const follow = (state: unknown) => {
    if (!state) return;
    terminal.options = buildTerminalOptions(state as TerminalSettingsState);
    host.style.background = terminal.options.theme?.background ?? "";
    behavior = (state as TerminalSettingsState).settings.terminal.behavior;
    fit();
  };
  clientMethod("desktopTerminalSettings.subscribe")?.(follow);
  follow(await clientMethod("desktopTerminalSettings.getState")?.());

  terminal.onBell(() => behavior && ring(host, behavior.bell));
  host.addEventListener(
    "mouseup",
    () => behavior?.copyOnSelect && terminal.hasSelection() && document.execCommand("copy"),
  );
  host.addEventListener("contextmenu", (event) => void showMenu(terminal, event, onPicture));
  host.addEventListener("paste", (event) => takePicture(event, onPicture), true);
  return {
    terminal,
    showIn(place) {
      if (host.parentElement !== place) place.append(host);
      fit();
      // Else the button that opened it gets what is typed, and closes it at the first Enter.
      terminal.focus();
    },
  };
}

function ring(host: HTMLElement, bell: TerminalBehavior["bell"]): void {
  const { audible, requestAppAttention, visual, visualOnlyWhenAudibleBellDisabled } = bell;
  clientMethod("desktopShell.ringTerminalBell")?.({ audible, requestAppAttention });
  if (visual && !(audible && visualOnlyWhenAudibleBellDisabled)) {
    host.animate([{ filter: "invert(1)" }, { filter: "none" }], 150);
  }
}

/** The desktop client's own menu; a browser keeps its own. */
async function showMenu(
  terminal: Terminal,
  event: MouseEvent,
  onPicture: (picture: { size: number }) => void,
): Promise<void> {
  const show = clientMethod("desktopShell.showTerminalContextMenu");
  if (!show) return;
  event.preventDefault();
  const choice = (await show({
    selection: terminal.getSelection(),
    pasteUnavailableReason: null,
    supportsImagePaste: true,
    x: event.clientX,
    y: event.clientY,
  })) as MenuChoice;
  if (choice.action === "paste") terminal.paste(choice.text);
  if (choice.action === "paste_image") onPicture({ size: atob(choice.base64).length });
  if (choice.action === "select_all") terminal.selectAll();
  if (choice.action === "clear") terminal.clear();
}

function takePicture(event: ClipboardEvent, onPicture: (picture: { size: number }) => void): void {
  const picture = [...(event.clipboardData?.files ?? [])].find(({ type }) => type.startsWith("image/"));
  if (!picture) return;
  event.preventDefault();
  event.stopPropagation();
  onPicture(picture);
}
