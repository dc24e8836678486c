/*
 * Copies a setup plan into a narrower shape and leaves the plan it was given unchanged.
 */
import type { ExternalConfigEntry, SetupFileEntry, SetupPlan } from "../plan/setup-plan.ts";

/** The approved plan as the machine gets it: without what only the review on this computer needs. */
export interface RemoteSetupPlan extends Omit<SetupPlan, "envFiles" | "externalConfigs"> {
  envFiles: { name: string | null | undefined; path: string; usage: string | null }[];
  externalConfigs: (Pick<ExternalConfigEntry, "description" | "name" | "path"> & { shellRc?: { shell: string } })[];
}

/**
 * Fields not named here pass through with the spread, so a field added to SetupPlan reaches the
 * machine unless it is overridden. A missing usage becomes null, which survives JSON, unlike
 * undefined.
 */
export function buildRemoteSetupPlan(plan: SetupPlan): RemoteSetupPlan {
  return {
    ...plan,
    envFiles: plan.envFiles.map(({ name, path, usage }) => ({ name, path, usage: usage ?? null })),
    secretFiles: plan.secretFiles.map(withoutCopy),
    extraArtifacts: plan.extraArtifacts.map(withoutCopy),
    externalConfigs: plan.externalConfigs.map(({ description, name, path, shellRc }) => ({
      name,
      path,
      description,
      ...(shellRc && { shellRc: { shell: shellRc.shell } }),
    })),
  };
}

/**
 * Drops stagedFileId by destructuring; the rest is a new shallow object.
 */
function withoutCopy({ stagedFileId: _stagedFileId, ...entry }: SetupFileEntry): SetupFileEntry {
  return entry;
}
