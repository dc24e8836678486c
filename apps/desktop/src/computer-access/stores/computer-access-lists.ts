import { asRecord, isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { AlwaysAllowKey } from "../computer-access-settings-state.ts";

/** The permissions that the person has given at this computer, beyond single requests. */
export interface ComputerAccessLists {
  version: 1;
  alwaysAllow: readonly AlwaysAllowEntry[];
  phoneApproval: PairedPhone | null;
}

export interface UserAlwaysAllowKey extends AlwaysAllowKey {
  userId: string;
}

export interface AlwaysAllowEntry extends UserAlwaysAllowKey {
  name: string;
  /** For a forgebay: whether it is its project's Template box. */
  templateBox: boolean;
  confirmedAt: number;
  /** When the permission ends. Null if it is valid until the person withdraws it. */
  endsAt: number | null;
}

export interface PairedPhone {
  userId: string;
  pairingId: string;
  enabledAt: number;
}

export const EMPTY_LISTS: ComputerAccessLists = { version: 1, alwaysAllow: [], phoneApproval: null };

/** Drops damaged entries: the person is asked again about requests that such an entry allowed. */
export function parseComputerAccessLists(text: string): ComputerAccessLists {
  const lists = asRecord(JSON.parse(text));
  if (lists?.version !== 1) throw new Error("Unknown computer access list version.");
  return {
    version: 1,
    alwaysAllow: Array.isArray(lists.alwaysAllow) ? lists.alwaysAllow.filter(isAlwaysAllowEntry) : [],
    phoneApproval: readPairedPhone(lists.phoneApproval),
  };
}

function isAlwaysAllowEntry(value: unknown): value is AlwaysAllowEntry {
  if (!isRecord(value)) return false;
  return (
    isId(value.userId) &&
    (value.scope === "forgebay" || value.scope === "project") &&
    isId(value.id) &&
    typeof value.name === "string" &&
    typeof value.templateBox === "boolean" &&
    isTime(value.confirmedAt) &&
    (value.endsAt === null || isTime(value.endsAt))
  );
}

function readPairedPhone(value: unknown): PairedPhone | null {
  const { enabledAt, pairingId, userId }: JsonRecord = isRecord(value) ? value : {};
  return isId(userId) && isId(pairingId) && isTime(enabledAt) ? { userId, pairingId, enabledAt } : null;
}

function isId(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isTime(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}
