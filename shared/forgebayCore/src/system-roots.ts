/*
 * Extends the certificates that TLS trusts by default in this process with those of the operating
 * system. The first `load` starts a run whose promise later calls share: a worker thread reads the
 * store, roots already trusted are dropped, and the rest are installed beside them. A failed read
 * becomes a result instead of a rejection.
 */
import * as tls from "node:tls";
import { Worker } from "node:worker_threads";
import { createLogger } from "./logger.ts";

export const SYSTEM_ROOT_LOAD_TIMEOUT_MS = 120_000;

export type SystemRootsResult = "added" | "failed" | "unavailable" | "unchanged";

export interface SystemRoots {
  /** Whether connections opened from now on also trust the operating system's roots. */
  isApplied(): boolean;
  /** Adds the operating system's roots to the trusted ones. Runs once; every call gets that run's result. */
  load(): Promise<SystemRootsResult>;
}

type TrustStore = Partial<Pick<typeof tls, "getCACertificates" | "setDefaultCACertificates">>;

export function createSystemRoots({
  trustStore = tls,
  readSystemRoots = readSystemRootsInWorker,
}: {
  trustStore?: TrustStore;
  readSystemRoots?: () => Promise<string[]>;
} = {}): SystemRoots {
  let isApplied = false;
  let loading: Promise<SystemRootsResult> | null = null;
  return {
    isApplied: () => isApplied,
    load() {
      // Keeping the promise, not the outcome, lets calls made during the run join it. A "failed"
      // result stays as well, so the store isn't read again.
      loading ??= loadAndApply();
      return loading;
    },
  };

  async function loadAndApply(): Promise<SystemRootsResult> {
    const { getCACertificates, setDefaultCACertificates } = trustStore;
    if (!getCACertificates || !setDefaultCACertificates) return "unavailable";
    const logger = createLogger("system-trust");
    const startedAt = performance.now();
    const measure = () => Math.round(performance.now() - startedAt);
    try {
      const systemRoots = await readSystemRoots();
      const trusted = new Set(getCACertificates("default"));
      // With "known" trusted, a store of "known", "new", "new" leaves just "new".
      const added = [...new Set(systemRoots)].filter((root) => !trusted.has(root));
      if (added.length > 0) {
        // This call replaces the default list, so the roots trusted until now have to be passed
        // along.
        setDefaultCACertificates([...trusted, ...added]);
        isApplied = true;
      }
      const result = isApplied ? "added" : "unchanged";
      logger.info("system_roots_loaded", { result, durationMs: measure() });
      return result;
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      logger.warn("system_roots_load_failed", { durationMs: measure(), error: message });
      return "failed";
    }
  }
}

/** Reading the store can take seconds, so it happens off the main thread. */
function readSystemRootsInWorker(): Promise<string[]> {
  const { promise, resolve, reject } = Promise.withResolvers<string[]>();
  const worker = new Worker(
    'require("node:worker_threads").parentPort.postMessage(require("node:tls").getCACertificates("system"))',
    { eval: true },
  );
  worker.once("message", resolve).once("error", reject);
  const timer = setTimeout(() => {
    // A worker that is still reading no longer keeps the process from exiting.
    worker.unref();
    reject(new Error(`System certificates took longer than ${SYSTEM_ROOT_LOAD_TIMEOUT_MS} ms to load.`));
  }, SYSTEM_ROOT_LOAD_TIMEOUT_MS);
  return promise.finally(() => {
    // A pending timer would hold the process open for up to two minutes.
    clearTimeout(timer);
    void worker.terminate();
  });
}
