import type { Listen } from "./events.ts";

export interface NetRequestOptions {
  url: string;
  method?: string;
  redirect?: "error" | "follow" | "manual";
}

/** A request on the pages' own network stack: same proxy, same certificate trust. */
export interface PlatformClientRequest {
  on: Listen<{
    error: [error: Error];
    redirect: [statusCode: number, method: string, redirectUrl: string];
    response: [response: { readonly statusCode: number }];
  }>;
  abort(): void;
  end(): unknown;
}

export interface PlatformNet {
  /** Sends a request on the pages' network stack. Fails at a redirect instead of following it. */
  fetch(url: string, options: { credentials: "omit"; redirect: "manual" }): Promise<Response>;
  request(options: NetRequestOptions): PlatformClientRequest;
}
