export interface CommandLine {
  appendSwitch(name: string, value?: string): void;
  hasSwitch(name: string): boolean;
  getSwitchValue(name: string): string;
}

/** The process's switches, `--name` or `--name=value`, up to a lone `--`. */
export function createCommandLine(
  args: readonly string[],
  onAppend: (name: string, value: string) => void = () => {},
): CommandLine {
  const end = args.indexOf("--");
  const switches = new Map<string, string>();
  for (const arg of end < 0 ? args : args.slice(0, end)) {
    const [, name, value = ""] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (name) switches.set(name, value);
  }
  return {
    appendSwitch(name, value = "") {
      switches.set(name, value);
      onAppend(name, value);
    },
    hasSwitch: (name) => switches.has(name),
    getSwitchValue: (name) => switches.get(name) ?? "",
  };
}
