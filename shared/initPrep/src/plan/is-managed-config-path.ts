/** Whether a path leads to a coding agent's own settings, which travel by their own rules. */
export function isManagedConfigPath(path: string, rootName: ".claude" | ".codex"): boolean {
  const segments = path
    .replaceAll("\\", "/")
    .replace(/(?<!\/)\/+$/, "")
    .trim()
    .split("/");
  const name = segments.at(-1) ?? "";
  return (
    segments.indexOf(rootName, 1) > 0 ||
    (rootName === ".claude" && name.startsWith(".claude") && name.endsWith(".json"))
  );
}

export function withoutManagedConfigs<Entry extends { path: string }>(entries: readonly Entry[]): Entry[] {
  return entries.filter(({ path }) => !isManagedConfigPath(path, ".codex") && !isManagedConfigPath(path, ".claude"));
}
