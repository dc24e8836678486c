import { decodeBase64Url } from "@orvane/forgebay-core/machine-protocols/encoding";
import { asRecord, type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import type { PasskeyOperation } from "../pages/build-approval-document.ts";
import { parseRecord } from "./parse-record.ts";

/** The longest valid host name. The confirmation would hide the end of a longer one, which says whose it is. */
const LONGEST_HOST = 253;

/** A site's request to make or use a passkey. */
export interface DesktopPasskeyPrompt {
  operation: PasskeyOperation;
  options: Readonly<JsonRecord>;
  /** The JSON text of `options`, as received. */
  optionsJson: string;
  origin: string;
}

/** Validates a machine's prompt without correcting it; null if it is invalid. */
export function readPasskeyPrompt(value: unknown): DesktopPasskeyPrompt | null {
  const { id, operation, optionsJson, origin } = asRecord(value) ?? {};
  if (!readText(id) || (operation !== "create" && operation !== "get")) return null;
  if (!isHttpsOrigin(origin) || typeof optionsJson !== "string") return null;
  const options = parseRecord(optionsJson);
  return options && decodeBase64Url(options.challenge) ? { operation, options, optionsJson, origin } : null;
}

/** Accepts only an origin's exact form, since the person reads it and the page is served there. */
function isHttpsOrigin(value: unknown): value is string {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url?.protocol === "https:" && url.origin === value && url.hostname.length <= LONGEST_HOST;
}
