import type { guardPermissions } from "../page-functions/guard-permissions.ts";
import type { linkWorlds } from "./link-worlds.ts";

/**
 * The page's own world: gives it the objects of its bridge script, and asks the client about windows and permissions.
 *
 * Pages get it as source text and run it before their own scripts, so it uses nothing from outside itself but globals.
 */
export function startPageWorld(
  hello: string,
  tools: { linkWorlds: typeof linkWorlds; guardPermissions: typeof guardPermissions },
): void {
  const bridge = tools.linkWorlds("page", hello);

  bridge.entry((request, ...args) => {
    if (request === "expose") expose(args[0] as string, args[1]);
  });

  tools.guardPermissions((request) => bridge.call({ kind: "request-permission", ...request }) as Promise<boolean>);
  // Chromium's own `window.open` would send a request before anyone could refuse the window.
  window.open = (url) => {
    bridge.call({ kind: "open-window", url: new URL(url ?? "", document.baseURI).href });
    return null;
  };

  function expose(key: string, api: unknown): void {
    if (key in window) throw new Error("Cannot bind an API on top of an existing property on the window object");
    Object.defineProperty(window, key, { value: freeze(api), enumerable: true });
  }

  function freeze(value: unknown): unknown {
    if (value === null || typeof value !== "object" || Object.isFrozen(value)) return value;
    const kind = Object.prototype.toString.call(value);
    if (kind !== "[object Object]" && kind !== "[object Array]") return value;
    Object.freeze(value);
    for (const entry of Object.values(value)) freeze(entry);
    return value;
  }
}
