import type { BrowserHost } from "../browser-host.ts";

/** The zoom of a session's pages: those of one host share it. */
export interface Zoom {
  of(url: string): number;
  set(url: string, factor: number): void;
  /** Returns a function that unsubscribes. */
  onChange(listener: () => void): () => void;
}

export type ZoomFactors = BrowserHost["zoomFactors"];

export function createZoom(kept?: ZoomFactors): Zoom {
  let known: Map<string, number> | undefined;
  const factors = () => {
    known ??= new Map(Object.entries(kept?.read() ?? {}));
    return known;
  };
  const listeners = new Set<() => void>();
  return {
    of: (url) => factors().get(hostOf(url)) ?? 1,
    set: (url, factor) => {
      if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
      factors().set(hostOf(url), factor);
      for (const listener of listeners) listener();
      try {
        // Only hosts are kept for the next start, not the addresses of pages without one.
        kept?.write(Object.fromEntries([...factors()].filter(([host]) => /^[^:]+$/.test(host))));
      } catch {
        // The disk may be full: then the zoom holds until the client ends.
      }
    },
    onChange: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** A local file has no host, and so a zoom of its own. */
function hostOf(url: string): string {
  return URL.parse(url)?.hostname || url;
}
