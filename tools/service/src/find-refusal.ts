import type { IncomingMessage } from "node:http";
import { isLoopbackHost } from "@orvane/forgebay-core/is-loopback-host";
import { isOwnConnection } from "@orvane/shell/is-own-connection";

/**
 * Why a request gets no answer: the service is for programs of the person who started it and for the web application's
 * pages. `webOrigin` is where those come from.
 */
export function findRefusal({ headers, socket }: IncomingMessage, webOrigin?: string): string | null {
  const { host = "", origin } = headers;
  if (!isOwnConnection(socket)) return "Only the user who has started this service can use it.";
  // Any site can have its own name lead here. Over TLS it would lack the certificate.
  const isNamed = "encrypted" in socket || isLoopbackHost(URL.parse(`http://${host}`)?.hostname ?? "");
  if (!isNamed) return "This service has another name.";
  const isFromHere = !origin || origin === webOrigin || URL.parse(origin)?.host === host;
  return isFromHere ? null : "This service answers no other site.";
}
