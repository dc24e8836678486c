import { contextBridge, ipcRenderer } from "electron";
import { navigationOverlayChannels } from "./main-runtime/bridge/contract/shell.ts";
import { pageObject } from "./main-runtime/bridge/page/page-object.ts";

contextBridge.exposeInMainWorld("desktopNavigationOverlay", pageObject(navigationOverlayChannels, ipcRenderer));
