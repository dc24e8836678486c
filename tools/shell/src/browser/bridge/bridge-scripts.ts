import { pasteContent, selectedText } from "../page-functions/clipboard-actions.ts";
import { describeContextMenu } from "../page-functions/describe-context-menu.ts";
import { guardPermissions } from "../page-functions/guard-permissions.ts";
import type { IsolatedWorldConfig } from "./isolated-world.ts";
import { startIsolatedWorld } from "./isolated-world.ts";
import { linkWorlds } from "./link-worlds.ts";
import { startPageWorld } from "./page-world.ts";
import { decodeValue, encodeValue } from "./wire-values.ts";

/** The page's function that sends a synchronous request to the main process, and pauses the page meanwhile. */
export const ASKING_FUNCTION = "askMainProcess";

/** The scripts of every document, in the order in which they run. */
export function buildBridgeScripts(config: IsolatedWorldConfig, preload: string | null) {
  const page = `(${startPageWorld})(${JSON.stringify(config.hello)}, {
    linkWorlds: ${linkWorlds}, guardPermissions: ${guardPermissions} });`;
  const isolated = `(${startIsolatedWorld})(${JSON.stringify(config)}, {
    linkWorlds: ${linkWorlds}, encodeValue: ${encodeValue}, decodeValue: ${decodeValue},
    describeContextMenu: ${describeContextMenu},
    pasteContent: ${pasteContent}, selectedText: ${selectedText} });`;
  // A script of its own, so that a mistake in it leaves the rest working. Subframes and error pages get no bridge.
  const preloadScript =
    preload === null
      ? null
      : `if (window === window.top && location.protocol !== "chrome-error:") {
  globalThis[${JSON.stringify(config.receiver)}].runPreload(function (require, module, exports, process) {
${preload}
  });
}`;
  return { page, isolated, preload: preloadScript };
}
