/*
 * Reduces an app folder's package.json to a name, a version and an absolute main script path, with
 * a default for each field that is missing, empty or not a string.
 */
import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";

export interface AppManifest {
  name: string;
  version: string;
  /** Absolute path of the main script. */
  main: string;
}

export function readAppManifest(appDir: string): AppManifest {
  const fields: Record<string, unknown> = JSON.parse(readFileSync(join(appDir, "package.json"), "utf8"));
  const text = (name: string) => (typeof fields[name] === "string" && fields[name] ? fields[name] : null);
  return {
    name: text("productName") ?? text("name") ?? "Electron",
    version: text("version") ?? "0.0.0",
    main: resolve(appDir, text("main") ?? "index.js"),
  };
}
