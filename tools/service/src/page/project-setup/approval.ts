import type { SetupPlan } from "@orvane/init-prep/plan/setup-plan";
import type {
  SetupReviewItem,
  SetupReviewItemSource,
  SetupReviewState,
} from "@orvane/init-prep/plan/setup-review-state";
import type { FileChoices } from "./file-choices.ts";

/** What a person decides in the review. The page keeps it until a machine is made of the project. */
export interface ReviewChoices {
  /** Whether items travel, as far as the person has decided that. The keys come from `keyOf`. */
  travels: Readonly<Record<string, boolean>>;
  files: FileChoices;
  /** What the person tells the machine's agents. */
  instructions: string;
  approval: Approval | null;
}

/** The part of a prepare request that says what was approved. */
export interface Approval {
  approvedSetupPlan: Omit<SetupPlan, "schemaVersion">;
  setupReviewState: SetupReviewState;
}

export function travels(item: SetupReviewItem, choices: Pick<ReviewChoices, "travels">): boolean {
  return choices.travels[keyOf(item)] ?? item.included;
}

/** Identifies an item, also after another scan, which may change its place in the list. */
export function keyOf({ section, subtitle, title }: SetupReviewItem): string {
  return [section, title, subtitle].join("\n");
}

/** False if the review has changed since the approval: the person then has to approve it again. */
export function isApproved({ updatedAt }: SetupReviewState, { approval }: ReviewChoices): boolean {
  return approval?.setupReviewState.updatedAt === updatedAt;
}

export function buildApproval(
  review: SetupReviewState,
  choices: Pick<ReviewChoices, "instructions" | "travels">,
): Approval {
  const approvedAt = new Date().toISOString();
  const sections = review.sections.map((section) => ({
    ...section,
    status: "approved" as const,
    approvedAt,
    items: section.items.map((item) => ({ ...item, included: travels(item, choices) })),
  }));
  const items = sections.flatMap((section) => section.items);
  const pick = <Entry>(source: SetupReviewItemSource, entries: Entry[]) =>
    entries.filter((_, index) =>
      items.some((item) => item.source === source && item.sourceIndex === index && item.included),
    );
  const { services, ...plan } = review.setupPlan;
  return {
    setupReviewState: { ...review, agentInstructionsDraft: choices.instructions, sections },
    approvedSetupPlan: {
      agentInstructions: choices.instructions,
      envFiles: pick("env_file", plan.envFiles),
      secretFiles: pick("secret_file", plan.secretFiles),
      extraArtifacts: pick("extra_artifact", plan.extraArtifacts),
      externalDependencies: pick("external_dependency", plan.externalDependencies),
      externalConfigs: pick("external_config", plan.externalConfigs),
      databaseCopies: pick("database_copy", plan.databaseCopies),
      services: {
        appEntrypoints: pick("app_entrypoint", services.appEntrypoints),
        backgroundServices: pick("background_service", services.backgroundServices),
      },
    },
  };
}
