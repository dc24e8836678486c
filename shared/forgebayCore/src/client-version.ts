import { readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { readText } from "./read-value.ts";

export const FORGEBAY_CLIENT_VERSION_HEADER = "x-forgebay-client-version";

export interface PackageMetadata {
  version: string | null;
  releasedAt: string | null;
}

/** Tells the service the client's version. Returns it, or null if it is unknown and no header was set. */
export function addForgebayClientVersionHeader(headers: Record<string, string>, basePath?: string): string | null {
  const version = readForgebayClientVersion(basePath);
  if (version) headers[FORGEBAY_CLIENT_VERSION_HEADER] = version;
  return version;
}

export function readForgebayClientVersion(basePath?: string): string | null {
  const { version } = readCurrentPackageMetadata(basePath);
  return version === "unknown" ? null : version;
}

/** Reads the nearest package.json above `basePath`, by default above the program that runs this code. */
export function readCurrentPackageMetadata(basePath?: string): PackageMetadata {
  let folder = dirname(resolveBasePath(basePath));
  for (;;) {
    const metadata = readPackageMetadata(join(folder, "package.json"));
    const parent = dirname(folder);
    if (metadata.version || metadata.releasedAt || parent === folder) return metadata;
    folder = parent;
  }
}

function resolveBasePath(basePath: string | undefined): string {
  const path = basePath?.trim();
  if (path) return path.startsWith("file:") ? fileURLToPath(path) : path;
  // Not `process.argv`: an installed client has a link or nothing there, and would report another program's version.
  return typeof __filename === "string" ? __filename : resolve("package.json");
}

function readPackageMetadata(path: string): PackageMetadata {
  const manifest = readManifest(path);
  const releasedAt = readText(manifest.forgebayReleasedAt);
  return {
    version: readText(manifest.version) || null,
    releasedAt: releasedAt && !Number.isNaN(Date.parse(releasedAt)) ? releasedAt : null,
  };
}

function readManifest(path: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(path, "utf8")) ?? {};
  } catch {
    return {};
  }
}
