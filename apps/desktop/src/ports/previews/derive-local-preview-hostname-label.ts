/*
 * Turns a machine's instance ID into a fixed hostname label and builds the preview address around
 * it. The label is the first 16 bytes of a SHA-256 digest over a domain prefix and the trimmed ID,
 * written in lowercase base32. The port range and the label pattern are exported because the
 * request parser checks incoming hosts against the same rules.
 */
import { createHash } from "node:crypto";
import { buildSettings } from "@orvane/forgebay-core/build-settings";

/** The web application derives the same labels, so this must match exactly. */
const LOCAL_PREVIEW_HASH_DOMAIN = `${buildSettings.localPreviewHashDomain}\0`;
const BASE32_ALPHABET = "abcdefghijklmnopqrstuvwxyz234567";
const LABEL_BYTES = 16;
/**
 * 16 bytes are 128 bits, and 128 / 5 rounds up to 26 characters.
 */
export const LOCAL_PREVIEW_LABEL_PATTERN = /^[a-z2-7]{26}$/;

export const LOCAL_PREVIEW_MIN_PORT = 1024;
export const LOCAL_PREVIEW_MAX_PORT = 65_535;

/** Names a machine in its stable addresses, without giving its id away. */
export function deriveLocalPreviewHostnameLabel(executionInstanceId: string): string {
  const id = executionInstanceId.trim();
  if (!id) throw new Error("Local preview requires an execution instance ID.");
  const digest = createHash("sha256").update(LOCAL_PREVIEW_HASH_DOMAIN).update(id).digest();
  return encodeBase32(digest.subarray(0, LABEL_BYTES));
}

export function buildLocalPreviewUrl({
  executionInstanceId,
  remotePort,
}: {
  executionInstanceId: string;
  remotePort: number;
}): string {
  assertLocalPreviewPort(remotePort);
  return `http://${deriveLocalPreviewHostnameLabel(executionInstanceId)}.localhost:${remotePort}`;
}

export function isLocalPreviewPort(port: unknown): port is number {
  return Number.isInteger(port) && Number(port) >= LOCAL_PREVIEW_MIN_PORT && Number(port) <= LOCAL_PREVIEW_MAX_PORT;
}

export function assertLocalPreviewPort(port: number): void {
  if (!isLocalPreviewPort(port)) throw new Error("Local preview port must be an integer from 1024 through 65535.");
}

function encodeBase32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, "0")).join("");
  const groups = bits.match(/.{1,5}/g) ?? [];
  // The last group has only 3 bits and is filled with zeros on the right: 010 becomes 01000, which
  // is 8 and gives "i".
  return groups.map((group) => BASE32_ALPHABET[Number.parseInt(group.padEnd(5, "0"), 2)]).join("");
}
