import type { Terminal } from "@xterm/xterm";
import { client, type DesktopSettingsState } from "./client.ts";
import { el } from "./dom.ts";
import { buildTerminalOptions, type TerminalBehavior } from "./terminal-settings.ts";

export interface TerminalScreen {
  terminal: Terminal;
  /** Has the screen fill a place, and focuses it. */
  showIn(place: HTMLElement): void;
}

/** A terminal that looks, rings and offers its menu as the client's settings say. `onPicture` gets pasted pictures. */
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
  // The terminal takes all keys, even Tab. F6 leads out of it, and the browser handles Ctrl+V, so that it pastes.
  terminal.attachCustomKeyEventHandler(({ ctrlKey, key, keyCode }) => key !== "F6" && !(ctrlKey && keyCode === 86));
  if (terminal.textarea) terminal.textarea.ariaLabel = "Terminal, F6 leaves it";
  // The terminal has no size to fit while it isn't attached to the document.
  const fit = () => host.isConnected && addon.fit();
  new ResizeObserver(fit).observe(host);

  const follow = (state: DesktopSettingsState) => {
    terminal.options = buildTerminalOptions(state);
    host.style.background = terminal.options.theme?.background ?? "";
    behavior = state.settings.terminal.behavior;
    fit();
  };
  if (client.desktopTerminalSettings) {
    client.desktopTerminalSettings.subscribe(follow);
    follow(await client.desktopTerminalSettings.getState());
  }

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
      // Takes the focus from the button that opened the terminal: the first Enter would close the terminal.
      terminal.focus();
    },
  };
}

function ring(host: HTMLElement, bell: TerminalBehavior["bell"]): void {
  const { audible, requestAppAttention, visual, visualOnlyWhenAudibleBellDisabled } = bell;
  void client.desktopShell?.ringTerminalBell({ audible, requestAppAttention });
  if (visual && !(audible && visualOnlyWhenAudibleBellDisabled)) {
    host.animate([{ filter: "invert(1)" }, { filter: "none" }], 150);
  }
}

/** Shows the desktop client's menu. An ordinary browser shows its own. */
async function showMenu(
  terminal: Terminal,
  event: MouseEvent,
  onPicture: (picture: { size: number }) => void,
): Promise<void> {
  if (!client.desktopShell) return;
  event.preventDefault();
  const choice = await client.desktopShell.showTerminalContextMenu({
    selection: terminal.getSelection(),
    pasteUnavailableReason: null,
    supportsImagePaste: true,
    x: event.clientX,
    y: event.clientY,
  });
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
