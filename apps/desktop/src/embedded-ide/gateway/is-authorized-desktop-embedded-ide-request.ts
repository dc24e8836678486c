import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";

/** The header with the capability, a secret that every request of the IDE's page must carry. */
export const DESKTOP_EMBEDDED_IDE_AUTH_HEADER = "x-orvane-ide-capability";

/** Node's `rawHeaders`: name, value, name, value. Unlike in `headers`, nothing is joined or dropped. */
export type RawHeaders = readonly string[];

export function isAuthorizedDesktopEmbeddedIdeRequest({
  capability,
  request,
}: {
  capability: string;
  request: { rawHeaders: RawHeaders };
}): boolean {
  const given = findValues(request.rawHeaders, DESKTOP_EMBEDDED_IDE_AUTH_HEADER);
  return given.length === 1 && isSameSecret(given[0]!, capability);
}

/**
 * Prevents DNS rebinding: a website can make a hostname of its own resolve to this computer, but the Host header then
 * contains that name.
 */
export function hasExpectedHost({
  authority,
  rawHeaders,
}: {
  /** The gateway's host and port; null until it listens. */
  authority: string | null;
  rawHeaders: RawHeaders;
}): boolean {
  const given = findValues(rawHeaders, "host");
  return given.length === 1 && given[0] === authority;
}

function findValues(rawHeaders: RawHeaders, name: string): string[] {
  return rawHeaders.filter((_value, index) => index % 2 === 1 && rawHeaders[index - 1]!.toLowerCase() === name);
}
