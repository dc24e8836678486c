import type { IncomingMessage } from "node:http";
import { isLoopbackHost } from "@orvane/forgebay-core/is-loopback-host";
import { isOwnConnection } from "@orvane/shell/is-own-connection";

/**
 * Returns why a request is refused, or null. The service only answers programs of the user who started it, and pages of
 * the web application, which come from `webOrigin`.
 */
export function findRefusal({ headers, socket }: IncomingMessage, webOrigin?: string): string | null {
  const { host = "", origin } = headers;
  if (!isOwnConnection(socket)) return "Only the user who has started this service can use it.";
  // A site can make its own name resolve to this computer (DNS rebinding). Over TLS, our certificate wouldn't match.
  const isNamed = "encrypted" in socket || isLoopbackHost(URL.parse(`http://${host}`)?.hostname ?? "");
  if (!isNamed) return "This service has another name.";
  const isFromHere = !origin || origin === webOrigin || URL.parse(origin)?.host === host;
  return isFromHere ? null : "This service answers no other site.";
}
