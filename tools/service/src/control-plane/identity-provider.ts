import type { IncomingMessage, ServerResponse } from "node:http";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerServer } from "../peer-server.ts";
import type { SignIns } from "./sign-ins.ts";

export interface IdentityProviderOptions {
  tls?: { key: string; cert: string };
  store: Store;
  signIns: SignIns;
}

/**
 * An outside sign-in page. A person picks an account or cancels; a test follows the link
 * `#continue` or `#cancel`. The browser then returns to whoever started the sign-in.
 */
export function createIdentityProvider({ tls, store, signIns }: IdentityProviderOptions): Promise<PeerServer> {
  return createPeerServer({ tls, answer });

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const url = new URL(request.url ?? "/", "http://localhost");
    const id = url.searchParams.get("request") ?? "";
    if (url.pathname === "/choose") {
      const account = store.model.accounts.find((each) => each.id === url.searchParams.get("account"));
      const target = signIns.choose(id, account?.id ?? null);
      if (target) response.writeHead(302, { location: target }).end();
      else sendPage(response, 410, "This sign-in has ended", "<p>Start it again where you came from.</p>");
      return;
    }
    if (url.pathname !== "/") {
      response.writeHead(404).end();
      return;
    }
    const confirming = signIns.describe(id)?.provider === "google-managed-environment-confirmation";
    const accounts = store.model.accounts.map(
      ({ id: account, name, email }, index) =>
        `<a class="account" ${index === 0 ? 'id="continue"' : ""} href="/choose?${new URLSearchParams({ request: id, account })}">
          <i aria-hidden="true">${escapeHtml(name[0] ?? "")}</i><span>${escapeHtml(name)}<small>${escapeHtml(email)}</small></span></a>`,
    );
    const cancel = `<a id="cancel" href="/choose?${new URLSearchParams({ request: id })}">Cancel</a>`;
    const heading = confirming ? "Confirm it is you" : "Choose an account";
    sendPage(response, 200, heading, `<p>to continue to <b>Orvane</b></p>${accounts.join("")}${cancel}`);
  }
}

function sendPage(response: ServerResponse, status: number, heading: string, content: string): void {
  response.writeHead(status, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" });
  response.end(`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${heading} · Example Accounts</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, "Liberation Sans", sans-serif; }
  body { min-height: 100vh; margin: 0; display: grid; place-items: center; background: light-dark(#eceff3, #15171b); }
  main { width: 22rem; padding: 2rem; border-radius: 4px; background: light-dark(#fff, #1f2227); }
  h1 { font-size: 1.35rem; font-weight: 600; margin: 0; }
  p { margin: 0 0 1.25rem; color: light-dark(#59616d, #a5adb9); }
  a { color: inherit; text-decoration: none; }
  .account { display: flex; gap: .75rem; align-items: center; padding: .75rem 0; border-top: 1px solid light-dark(#dfe3e8, #343941); }
  .account:hover span { text-decoration: underline; }
  i { display: grid; place-items: center; width: 2.25rem; height: 2.25rem; border-radius: 50%; font-style: normal; color: #fff; background: #47607e; }
  small { display: block; color: light-dark(#59616d, #a5adb9); }
  #cancel { display: inline-block; margin-top: 1.25rem; text-decoration: underline; }
</style>
<main><h1>${heading}</h1>${content}</main>
</html>`);
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
