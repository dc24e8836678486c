export const GITHUB_HOST = "github.com";

/** A remote's host and path as one text, the same for each way of writing its address. */
export function normalizeGitRemoteUrl(remoteUrl: string): string {
  const remote = remoteUrl.trim();
  if (!remote) throw new Error("Empty remote URL");
  if (remote.startsWith("git@")) {
    const [host, path] = remote.slice("git@".length).split(":");
    if (!host || !path) throw new Error(`Unrecognized git URL: ${remoteUrl}`);
    return joinHostAndPath(host, path);
  }
  const url = URL.parse(remote);
  if (url?.hostname && stripPath(url.pathname)) return joinHostAndPath(url.hostname, url.pathname);
  const [host, path] = remote.split(":");
  return host && path ? joinHostAndPath(host, path) : stripPath(remote);
}

/** Null for anything but a GitHub repository. */
export function resolveGithubRepositoryFromOrigin(origin: string | null): { owner: string; name: string } | null {
  if (!origin?.trim()) return null;
  try {
    const [host, owner, name, ...rest] = normalizeGitRemoteUrl(origin).split("/");
    return host === GITHUB_HOST && owner && name && rest.length === 0 ? { owner, name } : null;
  } catch {
    return null;
  }
}

/** Drops the user and password or token that an http or https address may carry. */
export function withoutUrlCredentials(remoteUrl: string): string {
  return remoteUrl.replace(/^(\s*https?:\/\/)[^/?#]*@/i, "$1");
}

function joinHostAndPath(host: string, path: string): string {
  return `${host.toLowerCase()}/${stripPath(path)}`;
}

function stripPath(path: string): string {
  return path
    .trim()
    .replace(/\.git$/, "")
    .replace(/^\/+/, "");
}
