import type { SetupPlan } from "../plan/setup-plan.ts";

/** A plan that is empty except for these fields. */
export function createTestSetupPlan(fields: Partial<SetupPlan> = {}): SetupPlan {
  return {
    schemaVersion: 5,
    envFiles: [],
    secretFiles: [],
    extraArtifacts: [],
    externalDependencies: [],
    externalConfigs: [],
    databaseCopies: [],
    services: { appEntrypoints: [], backgroundServices: [] },
    ...fields,
  };
}
