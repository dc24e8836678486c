/*
 * Builds the HTML that the sign-in pages of the different providers share. A caller usually makes
 * the account list with `listAccounts`, adds its own text and hands both to `sendSignInPage` as
 * `content`. The page has its styles inline and an empty icon, so it loads nothing else.
 */
import type { ServerResponse } from "node:http";
import type { Account } from "../model/model.ts";

export interface SignInPage {
  heading: string;
  provider: string;
  /** HTML. */
  content: string;
  status?: number;
}

/**
 * Puts `heading`, `provider` and `content` into the page as they are. A caller must escape any
 * text in them that could contain HTML characters.
 */
export function sendSignInPage(
  response: ServerResponse,
  { heading, provider, content, status = 200 }: SignInPage,
): void {
  // `no-store` keeps the browser from showing an old copy, as the same address can give another
  // page once the person has chosen.
  response.writeHead(status, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" });
  response.end(`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${heading} · ${provider}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.5 "Liberation Sans", system-ui, sans-serif; }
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
  input, button { font: inherit; padding: .5rem .75rem; }
  input { width: 9rem; text-transform: uppercase; }
</style>
<main><h1>${heading}</h1>${content}</main>
</html>`);
}

/** Accounts to pick from, and a way out. A test follows the link `#continue` or `#cancel`. */
export function listAccounts(accounts: Account[], linkTo: (account: Account | null) => string): string {
  // The first account alone gets the id `continue`, since an id must be unique in a page. With no
  // accounts, just the cancel link remains.
  const links = accounts.map((account, index) => {
    const { name, email } = account;
    return `<a class="account" ${index === 0 ? 'id="continue"' : ""} href="${linkTo(account)}">
      <i aria-hidden="true">${escapeHtml(name[0] ?? "")}</i><span>${escapeHtml(name)}<small>${escapeHtml(email)}</small></span></a>`;
  });
  return `${links.join("")}<a id="cancel" href="${linkTo(null)}">Cancel</a>`;
}

/**
 * Replaces both kinds of quotes too, so the result also fits inside a quoted attribute. All is
 * done in one pass, which keeps the new ampersands from being escaped again: `a&b` becomes
 * `a&#38;b`.
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
