import { contextBridge, ipcRenderer, webUtils } from "electron";
import { exposePageObjects } from "./main-runtime/bridge/page/expose-page-objects.ts";

exposePageObjects({
  expose: (name, object) => contextBridge.exposeInMainWorld(name, object),
  getPathForFile: (file) => webUtils.getPathForFile(file),
  ipc: ipcRenderer,
  window,
});
