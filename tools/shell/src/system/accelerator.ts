/** Whether an accelerator such as "CmdOrCtrl+Shift+P" stands for these keys, such as "Control+Shift+P". */
export function sameKeys(accelerator: string, keys: string, platform: NodeJS.Platform = process.platform): boolean {
  return normalize(accelerator, platform) === normalize(keys, platform);
}

function normalize(keys: string, platform: NodeJS.Platform): string {
  const command = platform === "darwin" ? "meta" : "control";
  const names: Record<string, string> = {
    cmd: "meta",
    cmdorctrl: command,
    command: "meta",
    commandorcontrol: command,
    ctrl: "control",
    option: "alt",
    plus: "+",
    return: "enter",
    super: "meta",
    up: "arrowup",
    down: "arrowdown",
    left: "arrowleft",
    right: "arrowright",
    // Many keyboards have "=" and "+" on one key, so "Ctrl+Plus" needs no Shift there.
    "=": "+",
  };
  // The plus key itself may stand at the end, as in "Control++".
  const parts = keys
    .toLowerCase()
    .replace(/\+\+$|^\+$/, "+plus")
    .split("+")
    .filter(Boolean)
    .map((part) => names[part] ?? part);
  return [...parts.slice(0, -1).sort(), parts.at(-1)].join(" ");
}
