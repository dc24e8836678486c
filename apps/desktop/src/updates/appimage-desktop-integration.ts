import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { readFileIfPresent } from "@orvane/forgebay-core/private-file";
import { replaceFile } from "@orvane/forgebay-core/replace-file";
import { buildAppImageDesktopEntry, DESKTOP_SCHEME_MIME_TYPE } from "./appimage-desktop-entry.ts";

export const APPIMAGE_DESKTOP_ENTRY_NAME = "orvane-appimage.desktop";
export const APPIMAGE_ICON_NAME = "orvane-appimage.png";

const MODE = { mode: 0o644 };
const DESKTOP_TIMEOUT_MS = 30_000;
const run = promisify(execFile);

export interface AppImageRun {
  appImagePath: string;
  argv: readonly string[];
  env: NodeJS.ProcessEnv;
  homeDir?: string | null;
  iconSourcePath: string;
}

export interface AppImageDesktopIntegration {
  entryChanged: boolean;
  entryPath: string;
  handlerChanged: boolean;
}

/** Gives a running AppImage its launcher entry and makes it open the client's links; writes only what has changed. */
export async function installAppImageDesktopIntegration(appImage: AppImageRun): Promise<AppImageDesktopIntegration> {
  const { appImagePath, argv, env, iconSourcePath } = appImage;
  const dataDir = resolveDataDir(appImage);
  const iconPath = join(dataDir, "icons", APPIMAGE_ICON_NAME);
  const entryPath = join(dataDir, "applications", APPIMAGE_DESKTOP_ENTRY_NAME);

  if (!(await readFileIfPresent(iconPath))) await replaceFile(iconPath, await readFile(iconSourcePath), MODE);

  const noSandbox = argv.includes("--no-sandbox");
  const entry = buildAppImageDesktopEntry({ appImagePath, iconPath, noSandbox });
  const entryChanged = (await readFileIfPresent(entryPath))?.toString() !== entry;
  if (entryChanged) await replaceFile(entryPath, entry, MODE);

  const askDesktop = (...args: string[]) => run("xdg-mime", args, { env, timeout: DESKTOP_TIMEOUT_MS });
  const { stdout } = await askDesktop("query", "default", DESKTOP_SCHEME_MIME_TYPE);
  const handlerChanged = stdout.trim() !== APPIMAGE_DESKTOP_ENTRY_NAME;
  if (handlerChanged) await askDesktop("default", APPIMAGE_DESKTOP_ENTRY_NAME, DESKTOP_SCHEME_MIME_TYPE);
  return { entryChanged, entryPath, handlerChanged };
}

function resolveDataDir({ env, homeDir }: AppImageRun): string {
  if (env.XDG_DATA_HOME?.trim()) return env.XDG_DATA_HOME;
  if (homeDir?.trim()) return join(homeDir, ".local", "share");
  throw new Error("AppImage desktop integration needs a home folder.");
}
