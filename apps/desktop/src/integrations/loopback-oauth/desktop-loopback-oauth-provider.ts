import type { LoopbackOauthErrorTexts } from "./loopback-oauth-error.ts";

/** An authorization page that passed its provider's checks. */
export interface LoopbackOauthLaunch {
  authorizationUrl: string;
  state: string;
}

/** What differs from one provider to the next. */
export interface DesktopLoopbackOauthProvider<Request = never, Context = unknown> extends LoopbackOauthErrorTexts {
  logTag: string;
  /**
   * Whole HTML documents: "complete" answers a callback with a code, "incomplete" one with the provider's refusal, and
   * "rejected" every request that isn't a valid callback.
   */
  pages: Record<"complete" | "incomplete" | "rejected", string>;
  /** Null refuses the request. */
  normalizePrepareRequest(request: Request): Context | null;
  /** Null refuses the page. This is the client's only check of what the browser is about to open. */
  validateAuthorizationUrl(page: {
    authorizationUrl: string;
    context: Context;
    redirectUri: string;
  }): LoopbackOauthLaunch | null;
}
