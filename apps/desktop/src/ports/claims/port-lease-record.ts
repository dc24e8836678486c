import { randomUUID } from "node:crypto";
import { asRecord, isText } from "@orvane/forgebay-core/read-value";
import { SELECTED_PORTS_LEASE_OWNER_KEY } from "./port-lease-owners.ts";

export type PortLeaseHolder = "desktop" | "fgbd";

/** The content of a lease file. Orvane's other programs read it, so names, values and order are fixed. */
export interface PortLeaseRecord {
  holder: PortLeaseHolder;
  holderInstanceId: string;
  pid: number;
  localPort: number;
  remotePort: number;
  alias: string;
  instanceId: string;
  computeProvider: "e2b";
  /** The feature that holds the port, such as "desktop:selected". */
  ownerKey: string;
  targetKey: string;
  createdAt: string;
  updatedAt: string;
}

type GivenFields = "alias" | "computeProvider" | "holder" | "instanceId" | "localPort" | "ownerKey" | "remotePort";
export type PortLeaseRecordInput = Pick<PortLeaseRecord, GivenFields> &
  Partial<Pick<PortLeaseRecord, "holderInstanceId" | "pid">>;

export function createPortLeaseRecord({
  alias,
  computeProvider,
  holder,
  holderInstanceId = randomUUID(),
  instanceId,
  localPort,
  ownerKey,
  pid = process.pid,
  remotePort,
}: PortLeaseRecordInput): PortLeaseRecord {
  const now = new Date().toISOString();
  return {
    holder,
    holderInstanceId,
    pid,
    localPort,
    remotePort,
    alias: alias.trim(),
    instanceId: instanceId.trim(),
    computeProvider,
    ownerKey: ownerKey.trim(),
    targetKey: buildPortForwardTargetKey({ computeProvider, instanceId, remotePort }),
    createdAt: now,
    updatedAt: now,
  };
}

/** Identifies a port of a machine: the same for every lease that forwards to this port. */
export function buildPortForwardTargetKey({
  computeProvider,
  instanceId,
  remotePort,
}: Pick<PortLeaseRecord, "computeProvider" | "instanceId" | "remotePort">): string {
  return `${computeProvider}:${instanceId.trim()}:${remotePort}`;
}

/** Whether the given feature of this process holds the port, and so can be asked to release it. */
export function isHeldHere({ holder, ownerKey, pid }: PortLeaseRecord, feature: string): boolean {
  return holder === "desktop" && ownerKey === feature && pid === process.pid;
}

export function isOwnForward(record: PortLeaseRecord): boolean {
  return isHeldHere(record, SELECTED_PORTS_LEASE_OWNER_KEY);
}

const FIELD_CHECKS: { [Field in keyof PortLeaseRecord]: (value: unknown) => boolean } = {
  holder: (value) => value === "desktop" || value === "fgbd",
  holderInstanceId: isText,
  pid: isNumber,
  localPort: isNumber,
  remotePort: isNumber,
  alias: isText,
  instanceId: isText,
  computeProvider: (value) => value === "e2b",
  ownerKey: isText,
  targetKey: isText,
  createdAt: isText,
  updatedAt: isText,
};

/** The record in a lease file's text, or null when that isn't valid. */
export function parsePortLeaseRecord(text: string): PortLeaseRecord | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  const record = asRecord(value);
  const checks = Object.entries(FIELD_CHECKS);
  if (!record || !checks.every(([field, isUsable]) => isUsable(record[field]))) return null;
  return Object.fromEntries(checks.map(([field]) => [field, record[field]])) as unknown as PortLeaseRecord;
}

function isNumber(value: unknown): boolean {
  return typeof value === "number";
}
