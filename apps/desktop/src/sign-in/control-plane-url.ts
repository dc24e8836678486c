/**
 * The address of a control-plane request, without the base URL's credentials: `fetch` refuses an address that has any,
 * and quotes it in the error.
 */
export function resolveControlPlaneUrl(path: string, baseUrl: string): URL {
  const url = new URL(path, baseUrl);
  url.username = "";
  url.password = "";
  return url;
}
