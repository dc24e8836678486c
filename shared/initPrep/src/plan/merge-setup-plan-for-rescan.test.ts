import { DESKTOP_INIT_SETUP_REVIEW_SECTIONS } from "@orvane/forgebay-core/init-contract/scans";
import { expect, test } from "vitest";
import { mergeSetupPlanForRescan } from "./merge-setup-plan-for-rescan.ts";
import type { SetupPlan } from "./setup-plan.ts";

const createPlan = (from: string) =>
  ({
    schemaVersion: 5,
    ...{ envFiles: from, secretFiles: from, extraArtifacts: from, databaseCopies: from },
    ...{ externalDependencies: from, externalConfigs: from },
    services: { appEntrypoints: from, backgroundServices: from },
  }) as unknown as SetupPlan;

test.each([
  ["external_config", { externalDependencies: "new", externalConfigs: "new" }],
  ["services", { services: { appEntrypoints: "old", backgroundServices: "new" } }],
] as const)("a rescan of %s changes only that part of the plan", (section, renewed) => {
  const previousPlan = { ...createPlan("old"), agentInstructions: "Be kind." };
  const plans = { nextPlan: createPlan("new"), previousPlan };
  expect(mergeSetupPlanForRescan({ ...plans, rescanSections: [section] })).toEqual({ ...previousPlan, ...renewed });
  const all = DESKTOP_INIT_SETUP_REVIEW_SECTIONS;
  expect(mergeSetupPlanForRescan({ ...plans, rescanSections: all })).toEqual(createPlan("new"));
});
