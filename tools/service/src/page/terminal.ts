import type { Terminal } from "@xterm/xterm";
import { clientMethod } from "./client-objects.ts";
import { el } from "./dom.ts";
import { buildTerminalOptions, type TerminalBehavior, type TerminalSettingsState } from "./terminal-settings.ts";

type MenuChoice =
  | { action: "clear" | "copy" | "dismissed" | "select_all" }
  | { action: "paste"; text: string }
  | { action: "paste_image"; base64: string };

const PROMPT = "\x1b[1;32m~\x1b[0m $ ";
let opened: Promise<{ host: HTMLElement; show(): void }> | null = null;

/**
 * Shows the workbench's one terminal in `place`. No program runs behind it: it repeats what is typed and pasted, and
 * otherwise behaves in the desktop client as a machine's terminal does.
 */
export async function openTerminal(place: HTMLElement): Promise<void> {
  opened ??= createTerminal(place);
  const { host, show } = await opened;
  if (host.parentElement === place) return;
  place.append(host);
  show();
}

async function createTerminal(place: HTMLElement) {
  const [{ Terminal }, { FitAddon }] = await Promise.all([import("@xterm/xterm"), import("@xterm/addon-fit")]);
  const terminal = new Terminal({ convertEol: true });
  const addon = new FitAddon();
  const host = el("div", { class: "terminal-screen" });
  let behavior: TerminalBehavior | undefined;
  place.append(host);
  terminal.loadAddon(addon);
  terminal.open(host);
  new ResizeObserver(() => addon.fit()).observe(host);

  const follow = (state: unknown) => {
    if (!state) return;
    terminal.options = buildTerminalOptions(state as TerminalSettingsState);
    host.style.background = terminal.options.theme?.background ?? "";
    behavior = (state as TerminalSettingsState).settings.terminal.behavior;
    addon.fit();
  };
  clientMethod("desktopTerminalSettings.subscribe")?.(follow);
  follow(await clientMethod("desktopTerminalSettings.getState")?.());

  terminal.onData((data) => {
    if (data === "\r") terminal.write(`\n${PROMPT}`);
    else if (data === "\x7f") terminal.write("\b \b");
    else terminal.write(data.replaceAll("\r", "\n"));
  });
  terminal.onBell(() => behavior && ring(host, behavior.bell));
  host.addEventListener(
    "mouseup",
    () => behavior?.copyOnSelect && terminal.hasSelection() && document.execCommand("copy"),
  );
  host.addEventListener("contextmenu", (event) => void showMenu(terminal, event));
  host.addEventListener("paste", (event) => takePicture(terminal, event), true);
  terminal.write(`This terminal repeats what you type. Ctrl+G rings its bell.\n${PROMPT}`);
  terminal.focus();
  return {
    host,
    show: () => {
      addon.fit();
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
async function showMenu(terminal: Terminal, event: MouseEvent): Promise<void> {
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
  if (choice.action === "paste_image") tellOfPicture(terminal, atob(choice.base64).length);
  if (choice.action === "select_all") terminal.selectAll();
  if (choice.action === "clear") terminal.clear();
}

function takePicture(terminal: Terminal, event: ClipboardEvent): void {
  const picture = [...(event.clipboardData?.files ?? [])].find(({ type }) => type.startsWith("image/"));
  if (!picture) return;
  event.preventDefault();
  event.stopPropagation();
  tellOfPicture(terminal, picture.size);
}

function tellOfPicture(terminal: Terminal, size: number): void {
  terminal.write(`[picture of ${size} bytes]`);
}
