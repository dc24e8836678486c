import { spawn } from "node:child_process";
import type { PlatformShell } from "../../../../apps/desktop/src/platform/system.ts";

export interface SystemShellRecords {
  beeps: number;
  openedUrls: string[];
  openedPaths: string[];
  shownPaths: string[];
}

export interface SystemShell {
  shell: PlatformShell;
  records: SystemShellRecords;
  /** Called with each link, unless a browser command gets them. */
  onLink: (url: string) => void;
}

/** Records what the client hands to the system; `browserCommand`, when given, also gets the links. */
export function createSystemShell(browserCommand: string | undefined): SystemShell {
  const records: SystemShellRecords = { beeps: 0, openedUrls: [], openedPaths: [], shownPaths: [] };
  const systemShell: SystemShell = {
    records,
    onLink: () => {},
    shell: {
      beep() {
        records.beeps++;
      },
      async openExternal(url) {
        records.openedUrls.push(url);
        if (browserCommand) await startBrowser(browserCommand, url);
        else systemShell.onLink(url);
      },
      async openPath(path) {
        records.openedPaths.push(path);
        return "";
      },
      showItemInFolder(path) {
        records.shownPaths.push(path);
      },
    },
  };
  return systemShell;
}

/** The command may hold arguments of its own; the link is passed beside it, never as part of it. */
function startBrowser(command: string, url: string): Promise<void> {
  const child = spawn("/bin/sh", ["-c", `exec ${command} "$1"`, "open-link", url], { detached: true, stdio: "ignore" });
  child.unref();
  return new Promise((resolve, reject) => child.once("spawn", resolve).once("error", reject));
}
