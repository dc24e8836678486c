export type DesktopInitRegistryStatus = "local_required" | "remote_ready" | "complete";

/** A project of the user's as the backend's registry lists it. */
export interface DesktopInitRegistryEntry {
  alias: string;
  initStatus: DesktopInitRegistryStatus | null;
  projectFingerprint: string | null;
}

export type DesktopInitRegistryConflict =
  | { kind: "project_complete" | "project_incomplete"; alias: string }
  | ({ kind: "alias_conflict" } & DesktopInitRegistryEntry)
  | { kind: "none" };

/** `project` is the entry with the selected project's fingerprint, `alias` the one that holds the chosen alias. */
export function resolveDesktopInitRegistryConflict(input: {
  project: DesktopInitRegistryEntry | null;
  alias: DesktopInitRegistryEntry | null;
  selectedProjectFingerprint: string;
}): DesktopInitRegistryConflict {
  const { project, alias, selectedProjectFingerprint } = input;
  if (project) {
    return {
      kind: project.initStatus === "complete" ? "project_complete" : "project_incomplete",
      alias: project.alias,
    };
  }
  if (alias && alias.projectFingerprint !== selectedProjectFingerprint) {
    return {
      kind: "alias_conflict",
      alias: alias.alias,
      projectFingerprint: alias.projectFingerprint,
      initStatus: alias.initStatus,
    };
  }
  return { kind: "none" };
}
