import { join } from "node:path";

/** Where the windows find the client's own pages and the compiled bridge scripts. */
export function resolveLocalPages(srcDir: string) {
  const page = (folder: string) => join(srcDir, folder, "index.html");
  const bridgeScript = (name: string) => join(srcDir, "..", "build", `${name}.preload.js`);
  return {
    findBarBridgeScriptPath: bridgeScript("find-bar"),
    findBarHtmlPath: page("find-bar"),
    mainWindowBootHtmlPath: page("boot-window"),
    mainWindowBridgeScriptPath: bridgeScript("main-window"),
    mainWindowNavigationOverlayBridgeScriptPath: bridgeScript("navigation-overlay"),
    settingsWindowBridgeScriptPath: bridgeScript("settings-window"),
    settingsWindowHtmlPath: page("settings-window"),
  };
}
