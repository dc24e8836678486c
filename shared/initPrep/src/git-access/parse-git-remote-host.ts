import { GITHUB_HOST } from "../project/git-remote-url.ts";

const GITLAB_HOST = "gitlab.com";
/** Git takes a text with a slash before the colon for a path. */
const SCP_ADDRESS = /^([^/@:]+)@([^/:]+):(.+)$/s;

export interface GitRemoteHost {
  host: string | null;
  hostKind: "generic" | "github" | "gitlab" | null;
  /** The address with which ssh reaches the repository. */
  sshRemoteUrl: string | null;
}

/** What a repository's origin says about its Git host. Nothing when git or ssh could take a part of it for an option. */
export function parseGitRemoteHost(origin: string | null): GitRemoteHost {
  const [, user = "", scpHost] = SCP_ADDRESS.exec(origin ?? "") ?? [];
  if (origin && scpHost) return describeHost(user, scpHost, origin);
  const url = URL.parse(origin ?? "");
  if (!origin || !url || !["http:", "https:", "ssh:"].includes(url.protocol)) return describeHost("", "", null);
  if (url.protocol === "ssh:") return describeHost(url.username, url.hostname, origin);
  // Git servers overlook a slash at the end of a web address, but not in the name of a repository.
  const path = url.pathname
    .split("/")
    .filter(Boolean)
    .join("/")
    .replace(/\.git$/, "");
  return describeHost("", url.hostname, path && `git@${url.hostname.toLowerCase()}:${path}.git`);
}

function describeHost(user: string, writtenHost: string, sshRemoteUrl: string | null): GitRemoteHost {
  const host = writtenHost.toLowerCase();
  if (!host || [user, host].some(isUnsafe)) return { host: null, hostKind: null, sshRemoteUrl: null };
  const hostKind = host === GITHUB_HOST ? "github" : host === GITLAB_HOST ? "gitlab" : "generic";
  return { host, hostKind, sshRemoteUrl: sshRemoteUrl || null };
}

/** Programs take a text that begins with a dash for an option, and one with blanks for several. Git decodes URLs first. */
function isUnsafe(part: string): boolean {
  return /^(?:-|%2d)|\s|%(?:[01]|20|7f)/i.test(part);
}
