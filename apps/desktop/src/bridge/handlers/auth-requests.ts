/*
 * Checks the storage keys and control plane addresses that pages send for signing in, and brings
 * each address to one form.
 */
import { text } from "../checks.ts";

export function normalizeDesktopAuthStorageKey(value: unknown): string {
  return text(value, "Invalid desktop auth storage key.");
}

export function normalizeDesktopAuthControlPlaneUrl(value: unknown): string {
  const invalid = "Invalid desktop auth control plane URL.";
  const url = new URL(text(value, invalid));
  if (url.protocol !== "https:" && url.protocol !== "http:") throw new Error(invalid);
  url.search = "";
  url.hash = "";
  // "/api//" becomes "/api", while a bare "/" stays, because the URL puts it back. The lookbehind
  // lets a match start only at the first slash of a run, so a long run inside the path is scanned
  // once and not again from each of its slashes.
  url.pathname = url.pathname.replace(/(?<!\/)\/+$/, "");
  return url.href;
}
