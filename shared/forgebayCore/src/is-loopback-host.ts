const LOOPBACK_IPV4_HOST_PATTERN = /^127(?:\.\d{1,3}){3}$/;

/** Whether a host, written as in a URL, always means this computer. */
export function isLoopbackHost(host: string): boolean {
  return (
    host === "localhost" || host.endsWith(".localhost") || host === "[::1]" || LOOPBACK_IPV4_HOST_PATTERN.test(host)
  );
}
