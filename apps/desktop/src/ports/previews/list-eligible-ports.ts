import { isLocalPreviewPortEntryEligible, type LocalPreviewPortEntry } from "./is-local-preview-port-entry-eligible.ts";

/** The part of the forward manager's port state that stable addresses need. */
export interface LocalPreviewPortState {
  executionInstanceId: string | null;
  projectFingerprint: string | null;
  status: string;
  entries: readonly LocalPreviewPortEntry[];
}

/** The ports of a machine that may have stable addresses. */
export function listEligiblePorts(state: LocalPreviewPortState): number[] {
  return mergePorts(state.entries.filter(isLocalPreviewPortEntryEligible).map(({ remotePort }) => remotePort));
}

/** The ports of all lists, ascending and without duplicates. */
export function mergePorts(...lists: (readonly number[])[]): number[] {
  return [...new Set(lists.flat())].sort((left, right) => left - right);
}
