/**
 * The address of a control-plane request. Credentials of the base URL stay behind: `fetch` refuses an address that has
 * them, and names it in the error.
 */
export function resolveControlPlaneUrl(path: string, baseUrl: string): URL {
  const url = new URL(path, baseUrl);
  url.username = "";
  url.password = "";
  return url;
}
