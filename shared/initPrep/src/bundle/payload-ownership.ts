import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";

/** Paths that a payload has taken, so that no later one takes them again. Paths that lead out are ignored. */
export interface PayloadOwnership {
  add(path: string): void;
  has(path: string): boolean;
}

/** Of the whole project, relative to its root. A folder owns everything below it. */
export interface ProjectPayloadOwnership extends PayloadOwnership {
  /** Counts what the repository has taken and will take. */
  addRepoOwnership(repo: { repoPayloadOwnership: PayloadOwnership; repoRelPath: string }): void;
}

/** Of one repository, relative to it. A folder among the paths says nothing of what lies below it. */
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
  // Repositories have up to millions of paths, which aren't copied.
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
