import { contextBridge, ipcRenderer } from "electron";
import { exposePageObjects } from "./main-runtime/bridge/page/expose-page-objects.ts";

exposePageObjects({
  expose: (name, object) => contextBridge.exposeInMainWorld(name, object),
  ipc: ipcRenderer,
});
