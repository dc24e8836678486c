import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildPtyBridge } from "../../../../../tools/build-pty-bridge.ts";
import { resolveDesktopPtyBridgePath } from "../resolve-desktop-pty-bridge-path.ts";

/** Builds the real `pty-bridge` in a temporary folder, which `remove` deletes. */
export async function buildTestHelper() {
  const folder = mkdtempSync(join(tmpdir(), "pty-bridge-"));
  const place = { appDir: folder, isPackaged: false, resourcesPath: "" };
  await buildPtyBridge(place);
  const { arch, platform } = process;
  return {
    helperPath: resolveDesktopPtyBridgePath({ ...place, arch, platform }),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
