import { readFileSync } from "node:fs";
import { type BuildSettings, buildSettings } from "@orvane/forgebay-core/build-settings";
import { isRecord } from "@orvane/forgebay-core/read-value";

/** A release's own values. The state profile isn't among them, as it depends on the kind of build. */
export type ReleaseSettings = Partial<Omit<BuildSettings, "stateProfile">>;

/**
 * Reads a release's own values from a JSON file. Throws if a host is missing, since that client would quietly talk to
 * nobody.
 */
export function readBuildSettings(path: string): ReleaseSettings {
  const { stateProfile: _, ...defaults } = buildSettings;
  const settings: unknown = JSON.parse(readFileSync(path, "utf8"));
  if (!isRecord(settings)) throw new Error(`${path} holds no settings.`);
  for (const [name, value] of Object.entries(settings)) {
    if (!Object.hasOwn(defaults, name)) throw new Error(`${path}: there is no build setting "${name}".`);
    if (typeof value !== "string") throw new Error(`${path}: "${name}" must be a text.`);
  }
  const forgotten = Object.entries(defaults).filter(([name, value]) => value.includes(".example") && !settings[name]);
  if (forgotten.length > 0) throw new Error(`${path} lacks ${forgotten.map(([name]) => name).join(", ")}.`);
  return settings;
}
