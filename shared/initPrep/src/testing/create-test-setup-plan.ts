import type { SetupPlan } from "../plan/setup-plan.ts";

/** A plan in which nothing stands but these fields. */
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
