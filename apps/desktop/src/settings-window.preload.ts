/*
 * Gives the settings page its `desktopSettings` object, built from the window's channels over
 * Electron's IPC.
 */
import { contextBridge, ipcRenderer } from "electron";
import { pageObject } from "./bridge/page/page-object.ts";
import { settingsWindowChannels } from "./settings-window/bridge.ts";

contextBridge.exposeInMainWorld("desktopSettings", pageObject(settingsWindowChannels, ipcRenderer));
