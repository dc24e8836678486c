import { asRecord, isRecord, readNumber, readRecord } from "@orvane/forgebay-core/read-value";
import { createDesktopSetupReviewState } from "./create-desktop-setup-review-state.ts";
import type { SetupPlan } from "./setup-plan.ts";
import type { SetupReviewSection, SetupReviewState } from "./setup-review-state.ts";

/** Reads a review that a page has sent. Missing fields are as in a new review. Returns null if the page sent none. */
export function readSetupReviewState(value: unknown): SetupReviewState | null {
  const sent = asRecord(value);
  if (!sent) return null;
  const review = createDesktopSetupReviewState({
    setupPlan: readSetupPlan(sent.setupPlan),
    planVersion: readNumber(sent.planVersion, 1, Number.MAX_SAFE_INTEGER, 1),
  });
  const sections = Array.isArray(sent.sections) ? sent.sections.filter(isRecord) : [];
  const { planVersion, setupPlan } = review;
  return {
    ...review,
    ...(sent as Partial<SetupReviewState>),
    planVersion,
    setupPlan,
    sections: review.sections.map((section) => ({
      ...section,
      ...(sections.find((other) => other.section === section.section) as Partial<SetupReviewSection> | undefined),
    })),
  };
}

function readSetupPlan(value: unknown): SetupPlan {
  const sent = readRecord(value);
  const services = readRecord(sent.services);
  const takeList = <Entry>(list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []) as Entry[];
  return {
    ...(sent as Partial<SetupPlan>),
    schemaVersion: readNumber(sent.schemaVersion, 0, Number.MAX_SAFE_INTEGER, 0),
    envFiles: takeList(sent.envFiles),
    secretFiles: takeList(sent.secretFiles),
    extraArtifacts: takeList(sent.extraArtifacts),
    externalDependencies: takeList(sent.externalDependencies),
    externalConfigs: takeList(sent.externalConfigs),
    databaseCopies: takeList(sent.databaseCopies),
    services: {
      appEntrypoints: takeList(services.appEntrypoints),
      backgroundServices: takeList(services.backgroundServices),
    },
  };
}
