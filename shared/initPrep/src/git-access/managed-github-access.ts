import { asRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { GITHUB_HOST, resolveGithubRepositoryFromOrigin } from "../project/git-remote-url.ts";
import type { DesktopProjectLayoutRepo } from "../project/project-layout.ts";

const MAX_REPOSITORIES = 20;

/** The repositories that a machine may use through the person's GitHub connection with the service. */
export interface ManagedGithubAccess {
  githubConnectionId: string;
  repositories: ManagedGithubRepository[];
}

export interface ManagedGithubRepository {
  /** "<owner>/<name>" */
  fullName: string;
  githubRepositoryId: string;
  /** The installation of the GitHub app that grants the access. */
  installationId: string;
  name: string;
  ownerLogin: string;
  projectRepoId: string;
  relativePath: string;
}

type ProjectRepo = Pick<DesktopProjectLayoutRepo, "origin" | "relPath" | "repoId">;

/** Finds the project's GitHub repositories among those of the connection, which a page got from the service. */
export function buildManagedGithubAccessForProjectLayout({
  githubConnectionId,
  inventoryRepositories,
  projectLayoutRepos,
}: {
  githubConnectionId: unknown;
  inventoryRepositories: unknown;
  projectLayoutRepos: readonly ProjectRepo[];
}): ManagedGithubAccess {
  const connectionId = readText(githubConnectionId);
  if (!connectionId || !Array.isArray(inventoryRepositories)) {
    throw new Error("Connect GitHub and refresh repository access first.");
  }
  const inventory = Map.groupBy(inventoryRepositories.map(readRecord), ({ fullName }) =>
    readText(fullName).toLowerCase(),
  );
  const repositories = projectLayoutRepos
    .flatMap((repo) => {
      const github = resolveGithubRepositoryFromOrigin(repo.origin);
      if (!github) return [];
      const name = `${github.owner}/${github.name}`;
      const [entry, ...others] = (inventory.get(name.toLowerCase()) ?? []).filter(isWritable);
      if (!entry) throw new Error(`Grant Orvane write access to ${name}, then refresh.`);
      if (others.length > 0) throw new Error(`GitHub returned duplicate access for ${name}.`);
      return [describeRepository(entry, repo)];
    })
    .sort((a, b) => a.relativePath.localeCompare(b.relativePath));
  if (repositories.length === 0) throw new Error(`This project has no repository with a usual ${GITHUB_HOST} origin.`);
  if (repositories.length > MAX_REPOSITORIES) {
    throw new Error(`Managed GitHub access requires between 1 and ${MAX_REPOSITORIES} repositories.`);
  }
  return { githubConnectionId: connectionId, repositories };
}

function isWritable({ disabledReason, permissions }: Readonly<JsonRecord>): boolean {
  return disabledReason === null && asRecord(permissions)?.push === true;
}

function describeRepository(entry: Readonly<JsonRecord>, { relPath, repoId }: ProjectRepo): ManagedGithubRepository {
  const repository = {
    fullName: readText(entry.fullName),
    githubRepositoryId: readText(entry.id),
    installationId: readText(entry.installationId),
    name: readText(entry.name),
    ownerLogin: readText(entry.ownerLogin),
    projectRepoId: repoId,
    relativePath: relPath,
  };
  const { fullName, name, ownerLogin } = repository;
  if (!Object.values(repository).every(Boolean) || fullName.toLowerCase() !== `${ownerLogin}/${name}`.toLowerCase()) {
    throw new Error("Managed GitHub repository selection is incomplete.");
  }
  return repository;
}
