/** Whether the value of a Host header names this computer. */
export function isAllowedLoopbackAuthority(text: string): boolean {
  const authority = text.trim();
  if (authority === "" || /[\s\\/@?#,%]/.test(authority)) return false;
  // Parsed as a browser does, which turns every form of an IPv4 address into four numbers.
  const host = URL.parse(`http://${authority}`)?.hostname.toLowerCase().replace(/\.$/, "");
  return (
    host !== undefined &&
    (host === "localhost" || host.endsWith(".localhost") || host === "[::1]" || /^127(\.\d{1,3}){3}$/.test(host))
  );
}
