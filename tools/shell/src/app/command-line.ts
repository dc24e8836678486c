/**
 * Parses arguments into a map of switches and lets later code add to it. createCommandLine keeps
 * its map in a closure, so an appended switch shows up in later lookups, while
 * selectChromiumSwitches parses the arguments afresh and doesn't see what was appended.
 */
export interface CommandLine {
  appendSwitch(name: string, value?: string): void;
  hasSwitch(name: string): boolean;
  getSwitchValue(name: string): string;
}

export function createCommandLine(
  args: readonly string[],
  onAppend: (name: string, value: string) => void = () => {},
): CommandLine {
  const switches = parseSwitches(args);
  return {
    appendSwitch(name, value = "") {
      switches.set(name, value);
      onAppend(name, value);
    },
    hasSwitch: (name) => switches.has(name),
    getSwitchValue: (name) => switches.get(name) ?? "",
  };
}

/** As in Electron, Chromium gets the client's switches too, except those that the shell sets itself. */
export function selectChromiumSwitches(args: readonly string[]): string[] {
  return [...parseSwitches(args)]
    .filter(([name]) => name !== "user-data-dir" && !name.startsWith("remote-debugging-"))
    .map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
}

/** Finds `--name` and `--name=value`, up to a lone `--`. */
function parseSwitches(args: readonly string[]): Map<string, string> {
  const end = args.indexOf("--");
  const switches = new Map<string, string>();
  for (const arg of end < 0 ? args : args.slice(0, end)) {
    // "--a=b=c" gives the name "a" and the value "b=c"; "--flag" gives an empty value. Without a
    // match, name is undefined and the argument is skipped.
    const [, name, value = ""] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (name) switches.set(name, value);
  }
  return switches;
}
