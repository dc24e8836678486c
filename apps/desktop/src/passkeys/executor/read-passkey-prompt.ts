import { decodeBase64Url } from "@orvane/forgebay-core/machine-protocols/encoding";
import { asRecord, type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import type { PasskeyOperation } from "../pages/build-approval-document.ts";
import { parseRecord } from "./parse-record.ts";

/** No site has a longer name. The end, which tells whose it is, would be out of sight. */
const LONGEST_HOST = 253;

/** What a site wants of a passkey. */
export interface DesktopPasskeyPrompt {
  operation: PasskeyOperation;
  options: Readonly<JsonRecord>;
  /** The same options as they came. */
  optionsJson: string;
  origin: string;
}

/** Takes what a machine sent as it is, or not at all. */
export function readPasskeyPrompt(value: unknown): DesktopPasskeyPrompt | null {
  const { id, operation, optionsJson, origin } = asRecord(value) ?? {};
  if (!readText(id) || (operation !== "create" && operation !== "get")) return null;
  if (!isHttpsOrigin(origin) || typeof optionsJson !== "string") return null;
  const options = parseRecord(optionsJson);
  return options && decodeBase64Url(options.challenge) ? { operation, options, optionsJson, origin } : null;
}

/** Only the one exact spelling: the person reads it, and the page is served there. */
function isHttpsOrigin(value: unknown): value is string {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url?.protocol === "https:" && url.origin === value && url.hostname.length <= LONGEST_HOST;
}
