import { record } from "../bridge/checks.ts";

const CHECKOUT_PATH = "/desktop/billing/checkout-window";
const MAX_URL_LENGTH = 32_000;

export interface BillingCheckoutRequest {
  title: string;
  url: string;
}

/** The URL must have the purchase in its fragment, which never reaches a server. */
export function normalizeDesktopBillingCheckoutWindowRequest(value: unknown): BillingCheckoutRequest {
  const { title, url: address } = record(value, "Invalid desktop billing checkout window request.");
  const url = typeof address === "string" ? parseUrl(address) : null;
  if (!url || !isDesktopBillingCheckoutWindowAppUrl(url))
    throw new Error("Invalid desktop billing checkout window URL.");
  if (!url.hash.includes("payload=")) throw new Error("Invalid desktop billing checkout window payload.");
  return { title: (typeof title === "string" && title.trim()) || "Billing checkout", url: url.href };
}

/** Whether an address is the web application's checkout page, on the origin of `allowedOrigin`. */
export function isAllowedDesktopBillingCheckoutWindowUrl({
  allowedOrigin,
  rawUrl,
}: {
  allowedOrigin: string;
  rawUrl: string;
}): boolean {
  const url = parseUrl(rawUrl);
  return url !== null && isDesktopBillingCheckoutWindowAppUrl(url) && url.origin === parseUrl(allowedOrigin)?.origin;
}

function parseUrl(text: string): URL | null {
  const trimmed = text.trim();
  return trimmed.length <= MAX_URL_LENGTH ? URL.parse(trimmed) : null;
}

function isDesktopBillingCheckoutWindowAppUrl({ password, pathname, protocol, searchParams, username }: URL): boolean {
  const query = [...searchParams];
  return (
    (protocol === "https:" || protocol === "http:") &&
    !username &&
    !password &&
    pathname === CHECKOUT_PATH &&
    // The payment provider sends the user back with this parameter.
    (query.length === 0 || (query.length === 1 && query[0]?.join("=") === "stripe_return=1"))
  );
}
