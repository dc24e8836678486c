import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";

/** Paths that a payload has taken, so that no later one takes them again. Paths that lead out are ignored. */
export interface PayloadOwnership {
  add(path: string): void;
  has(path: string): boolean;
}

/** Of one repository, relative to it. A folder among them says nothing of what lies below it. */
export interface RepoPayloadOwnership extends PayloadOwnership {
  /** Sorted. */
  values(): string[];
}

/** Of the whole project, relative to its root. A folder owns everything below it. */
export interface ProjectPayloadOwnership extends PayloadOwnership {
  addRepoOwnership(repo: { repoPayloadOwnership: RepoPayloadOwnership; repoRelPath: string }): void;
}

export function createRepoPayloadOwnership(): RepoPayloadOwnership {
  const paths = new Set<string>();
  return {
    add: (path) => addSafePath(paths, path),
    has: (path) => paths.has(normalizeRepoRelativePath(path)),
    values: () => [...paths].sort(new Intl.Collator().compare),
  };
}

export function createProjectPayloadOwnership(): ProjectPayloadOwnership {
  const paths = new Set<string>();
  return { add, has, addRepoOwnership };

  function add(path: string): void {
    addSafePath(paths, path);
  }

  function has(path: string): boolean {
    let owner = normalizeRepoRelativePath(path);
    while (!paths.has(owner)) {
      const end = owner.lastIndexOf("/");
      if (end < 0) return false;
      owner = owner.slice(0, end);
    }
    return true;
  }

  function addRepoOwnership({
    repoPayloadOwnership,
    repoRelPath,
  }: Parameters<ProjectPayloadOwnership["addRepoOwnership"]>[0]): void {
    const prefix = repoRelPath === "." ? "" : `${repoRelPath}/`;
    for (const path of repoPayloadOwnership.values()) add(prefix + path);
  }
}

function addSafePath(paths: Set<string>, path: string): void {
  if (isSafeRelativePath(path)) paths.add(normalizeRepoRelativePath(path));
}
