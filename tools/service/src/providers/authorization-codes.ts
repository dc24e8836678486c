import { createHash, randomBytes } from "node:crypto";
import type { Account } from "../model/model.ts";
import { findProvider, type Visit } from "./create-providers.ts";
import { escapeHtml, listAccounts, sendSignInPage } from "./sign-in-page.ts";

type Check = (value: string, query: URLSearchParams) => boolean;

export interface AuthorizationRules {
  provider: string;
  /** Checks of the page's query parameters, in addition to those that all providers share. */
  params: Record<"client_id" | "redirect_uri", Check> & Record<string, Check>;
  /** Further parameters that the provider adds to the redirect back to the client. */
  extras?: Record<string, string>;
}

interface Grant {
  account: Account;
  challenge: string;
  clientId: string;
  redirectUri: string;
  scope: string;
}

type TokenRequest = Partial<Record<"client_id" | "code" | "code_verifier" | "redirect_uri", unknown>>;

/** Authorization codes. Each works once, and only with its code verifier. */
export function createAuthorizationCodes(accounts: () => Account[], rules: AuthorizationRules) {
  const grants = new Map<string, Grant>();
  return { grant, redeem, showPage };

  function grant(given: Grant): string {
    const code = `code_${randomBytes(16).toString("base64url")}`;
    grants.set(code, given);
    return code;
  }

  /** Returns what was granted with a code, or null for a request that the real provider would refuse. */
  function redeem({ client_id, code, code_verifier, redirect_uri }: TokenRequest): Grant | null {
    const given = grants.get(String(code));
    grants.delete(String(code));
    const isTheirs =
      given?.challenge === createCodeChallenge(String(code_verifier)) && given.redirectUri === redirect_uri;
    return isTheirs && client_id === given.clientId ? given : null;
  }

  /** Shows the page on which a person chooses an account, then redirects back to the client. */
  function showPage({ base, response, url }: Visit): void {
    const { searchParams: query } = url;
    const mistake = findMistake(query);
    if (mistake) {
      const content = `<p>The address has a wrong ${escapeHtml(mistake)}.</p>`;
      sendSignInPage(response, { status: 400, heading: "This can’t work", provider: rules.provider, content });
      return;
    }
    const chosen = query.get("choose");
    if (chosen === null) {
      const links = listAccounts(accounts(), (account) => {
        const next = new URLSearchParams(query);
        next.set("choose", account?.id ?? "");
        return `${base}${url.pathname}?${next}`;
      });
      const content = `<p>to continue to <b>Orvane</b></p>${links}`;
      sendSignInPage(response, { heading: "Choose an account", provider: rules.provider, content });
      return;
    }
    const account = accounts().find(({ id }) => id === chosen);
    const redirectUri = query.get("redirect_uri")!;
    const target = new URL(redirectUri);
    if (account) {
      const code = grant({
        account,
        challenge: query.get("code_challenge")!,
        clientId: query.get("client_id")!,
        redirectUri,
        scope: query.get("scope") ?? "",
      });
      target.searchParams.set("code", code);
    } else {
      target.searchParams.set("error", "access_denied");
    }
    target.searchParams.set("state", query.get("state")!);
    for (const [name, value] of Object.entries(rules.extras ?? {})) target.searchParams.set(name, value);
    response.writeHead(302, { location: findProvider(base, target) }).end();
  }

  function findMistake(query: URLSearchParams): string | undefined {
    const checks: Record<string, Check> = {
      response_type: (value) => value === "code",
      code_challenge: (value) => /^[\w-]{43}$/.test(value),
      code_challenge_method: (value) => value === "S256",
      state: (value) => value.length >= 32,
      ...rules.params,
    };
    return Object.keys(checks).find((name) => !checks[name]!(query.get(name) ?? "", query));
  }
}

export function createCodeChallenge(codeVerifier: string): string {
  return createHash("sha256").update(codeVerifier).digest("base64url");
}
