import { chmod, cp, mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { resolveDesktopUpdaterHelperExecutablePath } from "../../../src/updates/macos/updater-helper-paths.ts";
import { packagedAppDir } from "../start-client.ts";

const HELPER = fileURLToPath(new URL("updater-helper.ts", import.meta.url));

export interface MacApp {
  /** The folder to pass to `startClient`. */
  appDir: string;
  helperPath: string;
  /** Offers an update to the client's helper. */
  publish(version: string): Promise<void>;
}

/** Puts the client into a folder as an app for macOS, and makes it believe that it runs there. */
export async function installMacApp(folder: string): Promise<MacApp> {
  const resourcesPath = join(folder, "Orvane.app", "Contents", "Resources");
  const appDir = join(resourcesPath, "app");
  await cp(packagedAppDir, appDir, { recursive: true });
  for (const name of await readdir(dirname(packagedAppDir))) {
    if (name !== "app") await symlink(join(dirname(packagedAppDir), name), join(resourcesPath, name));
  }
  await writeFile(
    join(appDir, "main.cjs"),
    `Object.defineProperty(process, "platform", { value: "darwin" });\nrequire("./build/main.cjs");\n`,
  );
  await writeFile(
    join(appDir, "package.json"),
    JSON.stringify({ productName: "Orvane", version: "1.0.0", main: "main.cjs" }),
  );

  const helperPath = resolveDesktopUpdaterHelperExecutablePath(resourcesPath);
  await mkdir(dirname(helperPath), { recursive: true });
  // Runs under the helper's own name, as a compiled program would.
  await writeFile(helperPath, `#!/bin/bash\nexec -a "$0" "${process.execPath}" "${HELPER}" "$@"\n`);
  await chmod(helperPath, 0o755);
  return { appDir, helperPath, publish: (version) => writeFile(join(folder, "update"), version) };
}
