/*
 * Locates the terminal widget's built files under the application folder and gives their URLs, or
 * null when they aren't all there.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

const FILES = {
  addonFitModuleUrl: "terminal-fit.page.js",
  xtermCssUrl: "terminal-widget.page.css",
  xtermModuleUrl: "terminal-widget.page.js",
};

/** File URLs from which the settings window loads the terminal widget. */
export type SettingsPreviewAssets = Record<keyof typeof FILES, string>;

export function resolveSettingsPreviewAssets(appDir: string): SettingsPreviewAssets | null {
  const located = Object.entries(FILES).map(([name, file]) => [name, join(appDir, "build", file)] as const);
  // The result is all or nothing, so a caller never gets a partial set of URLs.
  if (!located.every(([, path]) => existsSync(path))) return null;
  // The conversion escapes characters such as "#" or a space in the folder's path.
  return Object.fromEntries(located.map(([name, path]) => [name, pathToFileURL(path).href])) as SettingsPreviewAssets;
}
