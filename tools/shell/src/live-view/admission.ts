import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { isForeignConnection } from "../is-foreign-connection.ts";
import { nameUser } from "../name-user.ts";

export interface Admission {
  /** The name of the file that an invited request wants, or why it gets none. */
  receive(request: IncomingMessage): { file: string } | { file: null; refusal: string };
  /** Whether the request for a socket comes from the page itself. */
  mayConnect(request: IncomingMessage): boolean;
}

/** The names under which only this computer answers. People forward the port over ssh, so any will do. */
const LOOPBACK_HOST = /^(localhost|127\.0\.0\.1|\[::1\])(:\d{1,5})?$/;

/**
 * Lets in who knows the secret, which is the address's first folder, and no site that had its own name lead here. Other
 * users of this computer may have read the address in the list of programs, where a browser was started with it.
 */
export function createAdmission(secret: string): Admission {
  const folder = `/${secret}/`;
  const foreign = new WeakMap<Socket, boolean>();
  return { receive, mayConnect };

  function receive({ headers, socket, url = "" }: IncomingMessage): ReturnType<Admission["receive"]> {
    const given = Buffer.from(url.slice(0, folder.length));
    const wanted = Buffer.from(folder);
    const isInvited = given.length === wanted.length && timingSafeEqual(given, wanted);
    if (!isInvited || !LOOPBACK_HOST.test(headers.host ?? "")) return { file: null, refusal: "" };
    if (!foreign.has(socket)) foreign.set(socket, isForeignConnection(socket));
    if (!foreign.get(socket)) return { file: url.slice(folder.length) };
    const user = nameUser();
    const refusal = `This client belongs to ${user}, so your browser, or the ssh tunnel that it uses, has to run as ${user}.`;
    return { file: null, refusal };
  }

  function mayConnect(request: IncomingMessage): boolean {
    const { host, origin } = request.headers;
    if (receive(request).file !== "" || origin !== `http://${host}`) return false;
    // The page's files are no secret. Who has a socket has the client.
    return !isForeignConnection(request.socket, 30);
  }
}
