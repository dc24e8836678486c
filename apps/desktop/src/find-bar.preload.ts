/*
 * Gives the find bar's page a narrow bridge to the main process: requests go out as one-way
 * messages, and answers come back through listeners.
 */
import { contextBridge, ipcRenderer } from "electron";
import type { DesktopFindBar, FindBarResult } from "./find-bar/desktop-find-bar.ts";

const desktopFindBar: DesktopFindBar = {
  search: (query) => ipcRenderer.send("find-bar:query", query),
  step: (query, forward) => ipcRenderer.send("find-bar:step", { query, forward }),
  close: () => ipcRenderer.send("find-bar:close"),
  onOpened(listener) {
    ipcRenderer.on("find-bar:opened", () => listener());
  },
  onResult(listener) {
    // Passes on only the result, keeping Electron's event object from the page.
    ipcRenderer.on("find-bar:result", (_event, result: FindBarResult) => listener(result));
  },
};

contextBridge.exposeInMainWorld("desktopFindBar", desktopFindBar);
