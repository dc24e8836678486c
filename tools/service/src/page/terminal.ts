import { createTerminalScreen, type TerminalScreen } from "./terminal-screen.ts";

const PROMPT = "\x1b[1;32mpractice\x1b[0m $ ";
let opened: Promise<TerminalScreen> | null = null;
let shownIn: HTMLElement | null = null;

/**
 * Shows the workbench's one practice terminal in `place`. No program runs behind it: it repeats what is typed and
 * pasted, and otherwise behaves in the desktop client as a machine's terminal does.
 */
export async function openTerminal(place: HTMLElement): Promise<void> {
  opened ??= createTerminal(place);
  const { showIn } = await opened;
  if (shownIn === place) return;
  shownIn = place;
  showIn(place);
}

async function createTerminal(place: HTMLElement): Promise<TerminalScreen> {
  const screen = await createTerminalScreen(place, ({ size }) => terminal.write(`[picture of ${size} bytes]`));
  const { terminal } = screen;
  terminal.options.convertEol = true;
  terminal.onData((data) => {
    if (data === "\r") terminal.write(`\n${PROMPT}`);
    else if (data === "\x7f") terminal.write("\b \b");
    else terminal.write(data.replaceAll("\r", "\n"));
  });
  terminal.write(`This terminal repeats what you type. Ctrl+G rings its bell, F6 leaves it.\n${PROMPT}`);
  return screen;
}
