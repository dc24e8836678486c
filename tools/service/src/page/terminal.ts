import type { ITheme, Terminal } from "@xterm/xterm";
import { clientMethod } from "./client-objects.ts";
import { el } from "./dom.ts";

/** What this terminal takes from the desktop client's settings. */
interface SettingsState {
  effectiveColorScheme: ITheme & { ansi: string[] };
  settings: {
    terminal: {
      appearance: {
        cursorBlink: boolean;
        cursorStyle: "bar" | "block" | "underline";
        fontFamily: string;
        fontSize: number;
        letterSpacing: number;
        lineHeight: number;
      };
      behavior: { bell: { audible: boolean; requestAppAttention: boolean }; scrollback: number };
    };
  };
}

type MenuChoice =
  | { action: "clear" | "copy" | "dismissed" | "select_all" }
  | { action: "paste"; text: string }
  | { action: "paste_image"; base64: string };

const COLORS = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"];
const ANSI_COLORS = [...COLORS, ...COLORS.map((name) => `bright${name[0]!.toUpperCase()}${name.slice(1)}`)];
const PROMPT = "\x1b[32m~\x1b[0m $ ";
let opened: Promise<{ host: HTMLElement; fit(): void }> | null = null;

/**
 * Shows the workbench's one terminal in `place`. No program runs behind it: it repeats what is typed and pasted, and
 * otherwise behaves in the desktop client as a machine's terminal does.
 */
export async function openTerminal(place: HTMLElement): Promise<void> {
  opened ??= createTerminal(place);
  const { host, fit } = await opened;
  if (host.parentElement === place) return;
  place.append(host);
  fit();
}

async function createTerminal(place: HTMLElement) {
  const [{ Terminal }, { FitAddon }] = await Promise.all([import("@xterm/xterm"), import("@xterm/addon-fit")]);
  const terminal = new Terminal({ convertEol: true });
  const addon = new FitAddon();
  const host = el("div", { class: "terminal-screen" });
  let bell = { audible: true, requestAppAttention: false };
  place.append(host);
  terminal.loadAddon(addon);
  terminal.open(host);
  new ResizeObserver(() => addon.fit()).observe(host);

  const follow = (state: unknown) => {
    if (!state) return;
    const { effectiveColorScheme, settings } = state as SettingsState;
    bell = settings.terminal.behavior.bell;
    applyLook(terminal, effectiveColorScheme, settings.terminal);
    host.style.background = effectiveColorScheme.background ?? "";
    addon.fit();
  };
  clientMethod("desktopTerminalSettings.subscribe")?.(follow);
  follow(await clientMethod("desktopTerminalSettings.getState")?.());

  terminal.onData((data) => {
    if (data === "\r") terminal.write(`\n${PROMPT}`);
    else if (data === "\x7f") terminal.write("\b \b");
    else terminal.write(data.replaceAll("\r", "\n"));
  });
  terminal.onBell(() => clientMethod("desktopShell.ringTerminalBell")?.(bell));
  host.addEventListener("contextmenu", (event) => void showMenu(terminal, event));
  host.addEventListener("paste", (event) => takePicture(terminal, event), true);
  terminal.write(`This terminal repeats what you type. Ctrl+G rings its bell.\n${PROMPT}`);
  terminal.focus();
  return { host, fit: () => addon.fit() };
}

function applyLook(
  terminal: Terminal,
  { ansi, background, cursor, foreground, selectionBackground }: SettingsState["effectiveColorScheme"],
  { appearance, behavior }: SettingsState["settings"]["terminal"],
): void {
  const colors = Object.fromEntries(ANSI_COLORS.map((name, index) => [name, ansi[index]]));
  const { cursorBlink, cursorStyle, fontFamily, fontSize, letterSpacing, lineHeight } = appearance;
  terminal.options = {
    cursorBlink,
    cursorStyle,
    fontFamily: `"${fontFamily}", monospace`,
    fontSize,
    letterSpacing,
    lineHeight,
    scrollback: behavior.scrollback,
    theme: { background, cursor, foreground, selectionBackground, ...colors },
  };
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
