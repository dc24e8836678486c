/** The program that has taken an init lock, as recorded in the lock file. */
export interface DesktopInitLockOwner {
  surface: "desktop" | "cli";
  action: string;
  cwd: string;
  pid: number;
}

export function formatDesktopInitLockHolder({ surface, action, cwd, pid }: DesktopInitLockOwner): string {
  const program = surface === "desktop" ? "desktop init" : "fgb init";
  return `${program} ${action.trim() || "init"} in ${cwd} (pid ${pid})`;
}
