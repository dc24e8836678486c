import { asRecord, isRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { ComputerAccessRequest } from "../computer-access-request.ts";

/** What the service sends whenever something changes for this computer. */
export interface ComputerAccessPendingUpdate {
  /** The account that the update is about. */
  viewerUserId: string;
  /** Whether agents use this computer. An account has one active computer at a time. */
  active: boolean;
  /** The name of the computer that agents use. */
  activeComputerName: string;
  available: boolean;
  phone: { pairingId: string; name: string } | null;
  phonePairing: PhonePairingOffer | null;
  requests: ComputerAccessRequest[];
  /** Requests with invalid fields, which can't be shown. */
  unreadableRequestIds: string[];
}

/** A phone that wants to approve requests. */
export interface PhonePairingOffer {
  pairingId: string;
  name: string;
  code: string;
  expiresAt: number;
}

export function parsePendingUpdate(value: unknown): ComputerAccessPendingUpdate | null {
  const update = asRecord(value);
  if (!update) return null;
  const entries = Array.isArray(update.requests) ? update.requests.filter(isRecord) : [];
  const requests = entries.map(parseRequest);
  return {
    viewerUserId: readText(update.viewerUserId),
    active: update.active === true,
    activeComputerName: readText(update.activeComputerName),
    available: update.available === true,
    phone: parsePhone(update.phone),
    phonePairing: parseOffer(update.phonePairing),
    requests: requests.filter((request) => request !== null),
    unreadableRequestIds: entries.flatMap(({ requestId }, index) => (requests[index] ? [] : readText(requestId) || [])),
  };
}

function parsePhone(value: unknown): ComputerAccessPendingUpdate["phone"] {
  const { name, pairingId } = readRecord(value);
  return readText(pairingId) ? { pairingId: pairingId as string, name: readText(name) } : null;
}

function parseOffer(value: unknown): PhonePairingOffer | null {
  const { code, expiresAt } = readRecord(value);
  const phone = parsePhone(value);
  return phone && readText(code) && isNumber(expiresAt) ? { ...phone, code: readText(code), expiresAt } : null;
}

/** Null unless all fields that decide what runs are valid. */
function parseRequest(value: JsonRecord): ComputerAccessRequest | null {
  const { operation, requestId } = value;
  // Kept unchanged: the payload that comes with the claim must be identical.
  const payload = readRecord(value.payload);
  const isReadable =
    operation === "run" ? isRunPayload(payload) : operation === "get" && isWellFormedText(payload.path);
  if (!isReadable || !isWellFormedText(payload.reason) || !readText(requestId)) return null;
  const display = readRecord(value.display);
  const setting = readRecord(value.setting);
  return {
    requestId,
    operation,
    payload,
    display: {
      forgebayName: readText(display.forgebayName),
      projectName: readText(display.projectName),
      threadTitle: readText(display.threadTitle),
      sourceRole: readText(display.sourceRole),
      destination: readText(display.destination) || null,
      alwaysAllowAvailable: display.alwaysAllowAvailable === true,
    },
    setting: {
      level: readText(setting.level),
      source: setting.source === "forgebay" || setting.source === "project" ? setting.source : null,
      endsAt: isNumber(setting.endsAt) ? setting.endsAt : null,
      standingAccessAllowed: setting.standingAccessAllowed === true,
    },
    projectAnchorId: readText(value.projectAnchorId),
    sourceInstanceId: readText(value.sourceInstanceId),
    clientThreadId: readText(value.clientThreadId),
    phoneApprovedAt: isNumber(value.phoneApprovedAt) ? value.phoneApprovedAt : null,
    phoneApprovedPairingId: readText(value.phoneApprovedPairingId) || null,
  } as ComputerAccessRequest;
}

function isRunPayload({ command, cwd, timeoutMs }: JsonRecord): boolean {
  return isWellFormedText(command) && (cwd === null || isWellFormedText(cwd)) && isNumber(timeoutMs) && timeoutMs > 0;
}

/** False for text with a lone surrogate: when passed to the system, that would turn into another character. */
function isWellFormedText(value: unknown): value is string {
  return typeof value === "string" && value.isWellFormed();
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
