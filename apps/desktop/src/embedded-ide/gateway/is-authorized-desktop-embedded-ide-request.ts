import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";

/** Bears the capability, in every request of the IDE's page. */
export const DESKTOP_EMBEDDED_IDE_AUTH_HEADER = "x-orvane-ide-capability";

/** As the request has them: name, value, name, value. Nothing is joined or dropped there. */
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

/** A website can lead the browser here under a name of its own, but not change what the browser calls it. */
export function hasExpectedHost({
  authority,
  rawHeaders,
}: {
  /** Null while there is none yet. */
  authority: string | null;
  rawHeaders: RawHeaders;
}): boolean {
  const given = findValues(rawHeaders, "host");
  return given.length === 1 && given[0] === authority;
}

function findValues(rawHeaders: RawHeaders, name: string): string[] {
  return rawHeaders.filter((_value, index) => index % 2 === 1 && rawHeaders[index - 1]!.toLowerCase() === name);
}
