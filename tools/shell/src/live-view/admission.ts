import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { isForeignConnection } from "../is-foreign-connection.ts";
import { nameUser } from "../name-user.ts";

export interface Admission {
  /** The requested file's name, or the reason for the refusal, which is empty if the address is wrong. */
  receive(request: IncomingMessage): { file: string } | { file: null; refusal: string };
  /** Whether a request for a WebSocket comes from the page itself. */
  mayConnect(request: IncomingMessage): boolean;
}

/** Host names that mean the browser's own computer. Any port is allowed, as people forward it over ssh. */
const LOOPBACK_HOST = /^(localhost|127\.0\.0\.1|\[::1\])(:\d{1,5})?$/;

/**
 * Admits requests whose path begins with the secret. Refuses sites that made their own host name resolve to this
 * computer (DNS rebinding), and its other users: they may have read the address in the command line of a browser.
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
    // Checks more thoroughly than for the page's files, which are no secret: a socket gives control of the client.
    return !isForeignConnection(request.socket, 30);
  }
}
