import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformNet } from "../platform/net.ts";

export interface ProbeResult {
  ok: boolean;
  /** Why the service can't be reached; empty when it can. */
  detail: string;
}

/** If the service takes longer to answer, a page load would hardly succeed either. */
export const LONGEST_PROBE_MS = 30_000;

export type StartUrlProbe = (url: string, timeoutMs?: number) => Promise<ProbeResult>;

/** Asks whether a page load could reach the service, over the pages' own network stack. Any answer will do. */
export function createStartUrlProbe(request: PlatformNet["request"]): StartUrlProbe {
  return async (url, timeoutMs = LONGEST_PROBE_MS) => {
    try {
      await receiveAnyAnswer(new URL(url).href, timeoutMs);
      return { ok: true, detail: "" };
    } catch (error) {
      return { ok: false, detail: errorMessage(error) || "unknown probe error" };
    }
  };

  function receiveAnyAnswer(url: string, timeoutMs: number): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const probe = request({ url, method: "GET", redirect: "manual" });
    const timeout = setTimeout(() => {
      reject(new Error("request timed out"));
      probe.abort();
    }, timeoutMs).unref();
    const succeed = () => {
      resolve();
      probe.abort();
    };
    probe.on("response", succeed);
    probe.on("redirect", succeed);
    // This listener stays after the answer: aborting the request can raise an error, too.
    probe.on("error", reject);
    probe.end();
    return promise.finally(() => clearTimeout(timeout));
  }
}
