/*
 * Gives the page a `desktopNavigationOverlay` object, built from the overlay's channels on top of
 * Electron's `ipcRenderer`.
 */
import { contextBridge, ipcRenderer } from "electron";
import { navigationOverlayChannels } from "./bridge/contract/shell.ts";
import { pageObject } from "./bridge/page/page-object.ts";

contextBridge.exposeInMainWorld("desktopNavigationOverlay", pageObject(navigationOverlayChannels, ipcRenderer));
