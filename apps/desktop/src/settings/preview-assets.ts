import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

/** File URLs from which the settings window loads the terminal widget. */
export interface SettingsPreviewAssets {
  fitAddonModuleUrl: string;
  terminalStylesheetUrl: string;
  terminalModuleUrl: string;
}

export function resolveSettingsPreviewAssets(appDir: string): SettingsPreviewAssets | null {
  const files = ["terminal-fit.page.js", "terminal-widget.page.css", "terminal-widget.page.js"].map((name) =>
    join(appDir, "build", name),
  );
  if (!files.every((file) => existsSync(file))) return null;
  const [fitAddonModuleUrl, terminalStylesheetUrl, terminalModuleUrl] = files.map((file) => pathToFileURL(file).href);
  return {
    fitAddonModuleUrl: fitAddonModuleUrl!,
    terminalStylesheetUrl: terminalStylesheetUrl!,
    terminalModuleUrl: terminalModuleUrl!,
  };
}
