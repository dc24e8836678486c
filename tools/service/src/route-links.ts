import Module from "node:module";

type OpenExternal = (url: string, ...options: unknown[]) => Promise<void>;

const loader = Module as unknown as {
  _load(request: string, ...rest: unknown[]): { shell: { openExternal: OpenExternal } };
};

/**
 * Makes a client open the service's provider pages at addresses that any browser can reach. By their host names, the
 * person's own browser would go to the real providers. `pages` has the address for each host name.
 */
export function routeLinks(pages: ReadonlyMap<string, string>): void {
  const { _load: load } = loader;
  loader._load = function (request, ...rest) {
    const loaded = load.call(this, request, ...rest);
    if (request !== "electron") return loaded;
    loader._load = load;
    let { openExternal } = loaded.shell;
    const openRouted: OpenExternal = (url, ...options) => {
      const { host = "", hash = "", pathname = "", search = "" } = URL.parse(url) ?? {};
      const page = pages.get(host);
      return openExternal(page ? page + pathname + search + hash : url, ...options);
    };
    Object.defineProperty(loaded.shell, "openExternal", {
      configurable: true,
      get: () => openRouted,
      // A test may replace `openExternal` later.
      set(next: OpenExternal) {
        openExternal = next;
      },
    });
    return loaded;
  };
}
