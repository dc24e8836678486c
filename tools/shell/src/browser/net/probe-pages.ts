import type { PageTarget, PageTargets } from "../chromium/page-targets.ts";
import type { Payload } from "../chromium/protocol.ts";
import { netError, netErrorOfReason } from "../contents/net-errors.ts";

export interface ExchangeOptions {
  url: string;
  method: string;
  /** Returns whether to follow the redirect. */
  onRedirect(statusCode: number, url: string): boolean;
  onResponse(statusCode: number): void;
  /** Called with a name such as "ERR_CONNECTION_REFUSED". */
  onError(name: string): void;
}

export interface Exchange {
  abort(): void;
}

export interface ProbePages {
  request(options: ExchangeOptions): Exchange;
}

interface ProbePage {
  target: PageTarget;
  exchange: ExchangeOptions | null;
}

/**
 * Sends requests through the pages' own network stack: hidden pages navigate to an address, up to the response's
 * headers.
 */
export function createProbePages(targets: Promise<PageTargets>): ProbePages {
  const idle: Promise<ProbePage>[] = [];

  return {
    request: (options) => {
      const page = idle.pop() ?? open();
      let aborted = false;
      void run(page, options, () => aborted);
      return {
        abort: () => {
          aborted = true;
          void page.then(
            ({ target, exchange }) => exchange === options && target.session.send("Page.stopLoading").catch(() => {}),
            () => {},
          );
        },
      };
    },
  };

  async function open(): Promise<ProbePage> {
    const target = await (await targets).open({ hidden: true });
    const page: ProbePage = { target, exchange: null };
    const patterns = (["Request", "Response"] as const).map((requestStage) => ({ requestStage }));
    target.session.on("Fetch.requestPaused", (paused) => {
      const { requestId } = paused;
      const change = judge(page.exchange, paused);
      const sent = change
        ? target.session.send("Fetch.continueRequest", { requestId, ...change })
        : target.session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      // Ignores a failure: the request may have been aborted meanwhile.
      sent.catch(() => {});
    });
    // Not awaited: Chromium handles these commands before the request, but the page answers them much later.
    const ignore = () => {};
    target.session.send("Network.enable").catch(ignore);
    // A cached answer says nothing about the server, and with a cache, requests for one address wait for each other.
    target.session.send("Network.setCacheDisabled", { cacheDisabled: true }).catch(ignore);
    target.session.send("Fetch.enable", { patterns }).catch(ignore);
    return page;
  }

  async function run(opening: Promise<ProbePage>, options: ExchangeOptions, isAborted: () => boolean): Promise<void> {
    try {
      const page = await opening;
      if (!isAborted()) {
        page.exchange = options;
        const { errorText } = await page.target.session.send("Page.navigate", { url: options.url });
        // Also reports an error after a response, since the navigation then ends as aborted. The request ignores that.
        options.onError(netError(errorText ?? "ERR_FAILED").name);
        page.exchange = null;
      }
      idle.push(opening);
    } catch {
      options.onError("ERR_FAILED");
    }
  }
}

/** Returns the changes with which the paused request continues, or null to abort it. */
function judge(exchange: ExchangeOptions | null, paused: Payload<"Fetch.requestPaused">): { method?: string } | null {
  const { request, responseStatusCode: status, responseErrorReason, responseHeaders = [] } = paused;
  if (!exchange) return null;
  if (responseErrorReason) {
    const { name } = netErrorOfReason(responseErrorReason);
    // Chromium reports some errors only as "Failed" here. Once the request goes on, `Page.navigate` names the error.
    if (name === "ERR_FAILED") return {};
    exchange.onError(name);
    return null;
  }
  if (status === undefined) return { method: exchange.method };
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
  if (status >= 300 && status < 400 && location) {
    return exchange.onRedirect(status, new URL(location, request.url).href) ? {} : null;
  }
  exchange.onResponse(status);
  return null;
}
