import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

export interface Admission {
  /** The first folder of the address. */
  readonly secret: string;
  /** The name of the file that an invited request wants; null for all others. */
  fileOf(request: IncomingMessage): string | null;
  /** Whether the request for a socket comes from the page itself. */
  mayConnect(request: IncomingMessage): boolean;
}

/** The names under which only this computer answers. People forward the port over ssh, so any will do. */
const LOOPBACK_HOST = /^(localhost|127\.0\.0\.1|\[::1\])(:\d{1,5})?$/;

/** Lets in who knows the secret in the address, and no site that had its own name lead here. */
export function createAdmission(secret = randomBytes(24).toString("base64url")): Admission {
  const folder = `/${secret}/`;
  return { secret, fileOf, mayConnect };

  function fileOf({ headers, url = "" }: IncomingMessage): string | null {
    if (!LOOPBACK_HOST.test(headers.host ?? "")) return null;
    const given = Buffer.from(url.slice(0, folder.length));
    const wanted = Buffer.from(folder);
    if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return null;
    return url.slice(folder.length);
  }

  function mayConnect(request: IncomingMessage): boolean {
    const { host, origin } = request.headers;
    return fileOf(request) === "" && origin === `http://${host}`;
  }
}
