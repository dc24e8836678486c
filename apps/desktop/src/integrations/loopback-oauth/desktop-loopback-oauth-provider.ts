import type { LoopbackOauthErrorTexts } from "./loopback-oauth-error.ts";

/** An authorization page that passed its provider's checks. */
export interface LoopbackOauthLaunch {
  authorizationUrl: string;
  state: string;
}

/** What differs from one provider to the next. */
export interface DesktopLoopbackOauthProvider<Request = never, Context = unknown> extends LoopbackOauthErrorTexts {
  logTag: string;
  /** Whole documents: for a code, for a refusal of the provider, and for every request that isn't the browser's return. */
  pages: Record<"complete" | "incomplete" | "rejected", string>;
  /** Null refuses the request. */
  normalizePrepareRequest(request: Request): Context | null;
  /** Null refuses the page. Nothing else checks what the browser is about to open. */
  validateAuthorizationUrl(page: {
    authorizationUrl: string;
    context: Context;
    redirectUri: string;
  }): LoopbackOauthLaunch | null;
}
