import { readText } from "@orvane/forgebay-core/read-value";
import { isLoopbackHostname } from "../security/desktop-security.ts";

/** Turns a typed server address into a base URL, or the empty text for none. Throws when it is no address. */
export function normalizeServerBaseUrl(value: unknown): string {
  const text = readText(value);
  if (!text) return "";
  const url = new URL(text.includes("://") ? text : `${guessScheme(text)}${text}`);
  url.pathname = "";
  url.search = "";
  url.hash = "";
  return url.href.replace(/\/$/, "");
}

function guessScheme(address: string): string {
  const hostname = URL.parse(`http://${address}`)?.hostname;
  return hostname && isLoopbackHostname(hostname) ? "http://" : "https://";
}
