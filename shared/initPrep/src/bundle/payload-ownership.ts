import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";

/** Paths that a payload already contains, so that later ones leave them out. Ignores paths outside of the root. */
export interface PayloadOwnership {
  add(path: string): void;
  has(path: string): boolean;
}

/** The paths of the whole project that payloads contain, relative to its root. A folder stands for all it holds. */
export interface ProjectPayloadOwnership extends PayloadOwnership {
  /** Adds a repository's paths, including those that its payloads add later. */
  addRepoOwnership(repo: { repoPayloadOwnership: PayloadOwnership; repoRelPath: string }): void;
}

/** For one repository's paths, relative to it. A folder stands only for itself. */
export function createRepoPayloadOwnership(): PayloadOwnership {
  const paths = new Set<string>();
  return {
    add(path) {
      if (isSafeRelativePath(path)) paths.add(normalizeRepoRelativePath(path));
    },
    has: (path) => paths.has(normalizeRepoRelativePath(path)),
  };
}

export function createProjectPayloadOwnership(): ProjectPayloadOwnership {
  const own = createRepoPayloadOwnership();
  // Kept apart instead of copied into one set: repositories have up to millions of paths.
  const repos: { prefix: string; ownership: PayloadOwnership }[] = [];
  return {
    add: own.add,
    addRepoOwnership({ repoPayloadOwnership, repoRelPath }) {
      repos.push({ prefix: repoRelPath === "." ? "" : `${repoRelPath}/`, ownership: repoPayloadOwnership });
    },
    has(path) {
      let owner = normalizeRepoRelativePath(path);
      while (!isOwner(owner)) {
        const end = owner.lastIndexOf("/");
        if (end < 0) return false;
        owner = owner.slice(0, end);
      }
      return true;
    },
  };

  function isOwner(path: string): boolean {
    const isTaken = ({ ownership, prefix }: (typeof repos)[number]) =>
      path.startsWith(prefix) && ownership.has(path.slice(prefix.length));
    return own.has(path) || repos.some(isTaken);
  }
}
