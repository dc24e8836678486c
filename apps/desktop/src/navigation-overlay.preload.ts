import { contextBridge, ipcRenderer } from "electron";

contextBridge.exposeInMainWorld("desktopNavigationOverlay", {
  retryNow: () => ipcRenderer.invoke("desktop-shell:retry-main-window-load"),
});
