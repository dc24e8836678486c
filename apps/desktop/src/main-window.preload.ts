/*
 * Gives the page each object from createPageObjects under its own key, backed by Electron's IPC
 * and file-path lookup.
 */
import { contextBridge, ipcRenderer, webUtils } from "electron";
import { createPageObjects } from "./bridge/page/create-page-objects.ts";

const getPathForFile = (file: File) => webUtils.getPathForFile(file);
for (const [name, object] of Object.entries(createPageObjects({ getPathForFile, ipc: ipcRenderer, window }))) {
  contextBridge.exposeInMainWorld(name, object);
}
