import { GITHUB_HOST } from "../project/git-remote-url.ts";

const GITLAB_HOST = "gitlab.com";
/** Git treats an address with a slash before the colon as a path. */
const SCP_ADDRESS = /^([^/@:]+)@([^/:]+):(.+)$/s;

export interface GitRemoteHost {
  host: string | null;
  hostKind: "generic" | "github" | "gitlab" | null;
  /** The address with which ssh reaches the repository. */
  sshRemoteUrl: string | null;
}

/** Reads the Git host from an origin. Returns only nulls if git or ssh could mistake a part of it for an option. */
export function parseGitRemoteHost(origin: string | null): GitRemoteHost {
  const [, user = "", scpHost] = SCP_ADDRESS.exec(origin ?? "") ?? [];
  if (origin && scpHost) return describeHost(user, scpHost, origin);
  const url = URL.parse(origin ?? "");
  if (!origin || !url || !["http:", "https:", "ssh:"].includes(url.protocol)) return describeHost("", "", null);
  if (url.protocol === "ssh:") return describeHost(url.username, url.hostname, origin);
  // Git servers ignore a slash at the end of an http URL, but not at the end of an SSH address.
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

/** A leading dash would start an option, and a space another argument. Git decodes URLs, so encoded ones count, too. */
function isUnsafe(part: string): boolean {
  return /^(?:-|%2d)|\s|%(?:[01]|20|7f)/i.test(part);
}
