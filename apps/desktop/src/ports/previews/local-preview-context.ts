import { readRecord, readText } from "@orvane/forgebay-core/read-value";

/** The selected machine's details for its stable addresses. */
export interface LocalPreviewContext {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  powerState: "running" | "sleeping" | null;
  projectFingerprint: string;
  sleepPending: boolean;
}

/** Null for an incomplete context, or one of another compute provider. */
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

/** Pins and contexts with the same key are about the same machine in the same project. */
export function getLocalPreviewPinKey({
  executionInstanceId,
  projectFingerprint,
}: Pick<LocalPreviewContext, "executionInstanceId" | "projectFingerprint">): string {
  return `${projectFingerprint}\0${executionInstanceId}`;
}
