import { homedir } from "node:os";
import { join } from "node:path";
import { buildSettings } from "./build-settings.ts";

const RESERVED_PROFILES = ["default", "prod", "production"];
const stateProfile = normalizeForgebayProfile(buildSettings.stateProfile);

/** The folder in the user's home where Orvane's programs keep their local state. It may not exist yet. */
export function resolveForgebayDir(homeDir = homedir()): string {
  return join(homeDir, stateProfile ? `.forgebay-${stateProfile}` : ".forgebay");
}

/** State of projects that belong to no account. */
export function resolveForgebayProjectsDir(homeDir?: string): string {
  return join(resolveForgebayDir(homeDir), "projects");
}

export function resolveForgebayProjectDir(projectId: string, homeDir?: string): string {
  return join(resolveForgebayProjectsDir(homeDir), assertProjectId(projectId));
}

/** The state profile that this build carries; null for the default state directory. */
export function resolveForgebayProfile(): string | null {
  return stateProfile;
}

export function normalizeForgebayProfile(value: string | null | undefined): string | null {
  const profile = (value ?? "")
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return profile && !RESERVED_PROFILES.includes(profile) ? profile : null;
}

/** Project ids come from pages and from files in chosen folders: as paths, they mustn't leave the state directory. */
export function assertProjectId(projectId: string): string {
  if (isProjectId(projectId)) return projectId;
  throw new Error("Forgebay project id must be a plain folder name.");
}

export function isProjectId(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value !== "." && value !== ".." && !/[/\\\0]/.test(value);
}
