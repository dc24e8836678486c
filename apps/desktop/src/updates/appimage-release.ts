import { compareSemver } from "@orvane/forgebay-core/compare-semver";
import { UpdateError } from "./update-error.ts";

export interface AppImageRelease {
  version: string;
  url: string;
  /** The digest of the whole file, in lower-case hexadecimal digits. */
  sha512: string;
}

/** Reads what the feed says about the newest release; its address may be relative to the feed's. */
export function parseAppImageRelease(text: string, feedUrl: string): AppImageRelease {
  const { version, url, sha512 } = parseFields(text);
  const address = typeof url === "string" ? URL.parse(url, feedUrl) : null;
  if (
    typeof version !== "string" ||
    compareSemver(version, version) === null ||
    typeof sha512 !== "string" ||
    !/^[0-9a-f]{128}$/i.test(sha512) ||
    !address
  ) {
    throw new UpdateError("The update server's answer can't be used.", "invalid_release");
  }
  return { version: version.trim(), url: address.href, sha512: sha512.toLowerCase() };
}

function parseFields(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}
