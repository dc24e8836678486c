/*
 * Finds the folder that holds the scans' prompts and schemas. The candidates are tried in order,
 * and the first with every file wins as a whole, so prompts and schemas never come from different
 * places. If none is complete, the call fails.
 */
import { access } from "node:fs/promises";
import { join } from "node:path";
import {
  type DesktopInitCodexScanAssetPaths,
  resolveDesktopInitCodexAssetPaths,
} from "@orvane/forgebay-core/init-contract/scan-assets";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";

export type ScanAssetPaths = Readonly<Record<DesktopInitScanCategory, DesktopInitCodexScanAssetPaths>>;

const FOLDER = "desktop-init-codex";

/** Finds the scans' prompts and schemas among the client's resources, or in the repository that it runs from. */
export async function resolvePackagedCodexAssetPaths({
  cwd = process.cwd(),
  resourcesPath = process.resourcesPath,
}: {
  cwd?: string;
  resourcesPath?: string;
} = {}): Promise<ScanAssetPaths> {
  // Electron sets `process.resourcesPath`; plain Node doesn't, and then that candidate is left
  // out. The others allow for starting in an app's folder, two levels down, or at the repository's
  // root.
  const roots = [
    ...(resourcesPath ? [join(resourcesPath, FOLDER)] : []),
    join(cwd, "assets", FOLDER),
    join(cwd, "../../shared/forgebayCore/assets", FOLDER),
    join(cwd, "shared/forgebayCore/assets", FOLDER),
  ];
  for (const assetRoot of roots) {
    const paths = resolveDesktopInitCodexAssetPaths({ assetRoot });
    if (await areAllThere(Object.values(paths))) return paths;
  }
  throw new Error("Desktop setup Codex scan assets are missing from the app's package.");
}

async function areAllThere(assets: readonly DesktopInitCodexScanAssetPaths[]): Promise<boolean> {
  const files = assets.flatMap(({ promptPath, schemaPath }) => [promptPath, schemaPath]);
  // A missing file rejects its `access` call. `allSettled` turns that into a status, so the search
  // moves on to the next folder instead of failing.
  const found = await Promise.allSettled(files.map((file) => access(file)));
  return found.every(({ status }) => status === "fulfilled");
}
