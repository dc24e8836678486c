import { isUntrustedCertificateError } from "./certificate-failure.ts";
import { createSystemRoots, type SystemRoots } from "./system-roots.ts";
import { untilAborted } from "./time-limit.ts";

export * from "./certificate-failure.ts";

const processRoots = createSystemRoots();

interface TrustOptions {
  roots?: SystemRoots;
  signal?: AbortSignal | null;
}

/**
 * A request that still works where a company's proxy inspects the traffic: its certificate is in the operating system's
 * store, which is read only when a server turns out to be untrusted. The body may be sent twice: pass no stream.
 */
export function fetchWithSystemTrust(
  url: string | URL,
  options: RequestInit = {},
  { roots = processRoots }: Pick<TrustOptions, "roots"> = {},
): Promise<Response> {
  return withSystemTrustRetry(() => fetch(url, options), { roots, signal: options.signal });
}

/** Runs an attempt, and retries it once if the server was untrusted and the system's store had roots to add. */
export async function withSystemTrustRetry<Result>(
  attempt: () => Promise<Result>,
  { roots = processRoots, signal }: TrustOptions = {},
): Promise<Result> {
  // An attempt that starts before the roots are applied may fail afterwards, and still gets its retry.
  const wasApplied = roots.isApplied();
  try {
    return await attempt();
  } catch (error) {
    if (wasApplied || !isUntrustedCertificateError(error)) throw error;
    signal?.throwIfAborted();
    const loading = roots.load();
    if ((await (signal ? untilAborted(loading, signal) : loading)) !== "added") throw error;
  }
  return attempt();
}

type SocketClass = new (
  // biome-ignore lint/suspicious/noExplicitAny: a class can be extended only when it takes any arguments.
  ...args: any[]
) => { addEventListener(type: "error", listener: (event: { error?: unknown }) => void): void };

/** A socket class that loads the system's roots when a server is untrusted, for the next connection. */
export function withSystemTrustWebSocket<Socket extends SocketClass>(
  WebSocketClass: Socket,
  { roots = processRoots }: Pick<TrustOptions, "roots"> = {},
): Socket {
  return class extends WebSocketClass {
    // biome-ignore lint/suspicious/noExplicitAny: see above.
    constructor(...args: any[]) {
      super(...args);
      const wasApplied = roots.isApplied();
      this.addEventListener("error", ({ error }) => {
        if (!wasApplied && isUntrustedCertificateError(error)) void roots.load();
      });
    }
  };
}
