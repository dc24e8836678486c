import { readRecord, readText } from "@orvane/forgebay-core/read-value";

/** The selected machine, as far as its stable addresses go. */
export interface LocalPreviewContext {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  powerState: "running" | "sleeping" | null;
  projectFingerprint: string;
  sleepPending: boolean;
}

/** Gives null for an incomplete context. */
export function readLocalPreviewContext(value: unknown): LocalPreviewContext | null {
  const { computeProvider, powerState, sleepPending, ...context } = readRecord(value);
  const alias = readText(context.primaryAlias);
  const executionInstanceId = readText(context.executionInstanceId);
  const projectFingerprint = readText(context.projectFingerprint);
  if (computeProvider !== "e2b" || !alias || !executionInstanceId || !projectFingerprint) return null;
  return {
    alias,
    computeProvider,
    executionInstanceId,
    powerState: powerState === "running" || powerState === "sleeping" ? powerState : null,
    projectFingerprint,
    sleepPending: sleepPending === true,
  };
}

/** Tells apart what can have stable addresses: a machine of a project. */
export function getLocalPreviewPinKey({
  executionInstanceId,
  projectFingerprint,
}: Pick<LocalPreviewContext, "executionInstanceId" | "projectFingerprint">): string {
  return `${projectFingerprint}\0${executionInstanceId}`;
}
