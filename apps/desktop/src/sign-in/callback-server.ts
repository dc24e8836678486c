import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { renderOAuthCallbackPage } from "./callback-page.ts";

/** Where the system's browser comes back to after a sign-in. */
export interface DesktopSignInCallback {
  redirectTo: string;
  /** Settled by the first callback, once the browser has its page. */
  waitForCode(): Promise<string>;
  close(): Promise<void>;
}

export async function startCallbackServer(): Promise<DesktopSignInCallback> {
  const code = Promise.withResolvers<string>();
  // The browser may come back before anyone waits for the code.
  code.promise.catch(() => {});

  const server = createServer(answer);
  server.on("error", code.reject);
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  if (address === null || typeof address === "string") {
    await closeHttpServer(server);
    throw new Error("Unable to start desktop auth callback server.");
  }
  return {
    redirectTo: `http://127.0.0.1:${address.port}/auth/callback`,
    waitForCode: () => code.promise,
    close: () => closeHttpServer(server),
  };

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const url = URL.parse(request.url ?? "", `http://${request.headers.host || "127.0.0.1"}`);
    if (url?.pathname !== "/auth/callback" || !isPageVisit(request)) {
      response.writeHead(url ? 404 : 400).end(url ? "Not found." : "Bad request.");
      return;
    }
    const receivedCode = url.searchParams.get("code");
    response.once("close", () => (receivedCode ? code.resolve(receivedCode) : code.reject(new Error("OAuth failed."))));
    response.setHeader("content-type", "text/html; charset=utf-8");
    if (receivedCode) {
      response.end(
        renderOAuthCallbackPage({
          heading: "Signed in to Orvane",
          message: "You can close this tab and return to the desktop app.",
        }),
      );
      return;
    }
    const detail = url.searchParams.get("error")?.trim() || "missing code";
    response.statusCode = 400;
    response.end(
      renderOAuthCallbackPage({
        heading: "Orvane sign-in didn’t finish",
        message: `Sign-in returned an error (${detail}). Return to the desktop app and try again.`,
      }),
    );
  }
}
