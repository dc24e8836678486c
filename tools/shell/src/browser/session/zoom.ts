/** The zoom of a session's pages: those of one host share it. */
export interface Zoom {
  of(url: string): number;
  set(url: string, factor: number): void;
  /** Returns what ends the interest. */
  onChange(listener: () => void): () => void;
}

export function createZoom(): Zoom {
  const factors = new Map<string, number>();
  const listeners = new Set<() => void>();
  return {
    of: (url) => factors.get(hostOf(url)) ?? 1,
    set: (url, factor) => {
      if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
      factors.set(hostOf(url), factor);
      for (const listener of listeners) listener();
    },
    onChange: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** A local file has no host and stands for itself. */
function hostOf(url: string): string {
  return URL.parse(url)?.hostname || url;
}
