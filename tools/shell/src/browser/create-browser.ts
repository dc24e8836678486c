import type { Browser, BrowserHost } from "./browser.ts";

export function createBrowser(_host: BrowserHost): Browser {
  throw new Error("The browser half is being built.");
}
