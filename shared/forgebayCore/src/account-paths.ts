import { join } from "node:path";
import { assertProjectId, resolveForgebayDir } from "./state-directory.ts";

/** Identifies the local state of one signed-in user on one backend deployment. */
export interface ForgebayAccountScope {
  version: 1;
  /** "main", or "preview:" and the name of a preview deployment. */
  namespace: string;
  /** Names the account's folder. */
  accountKey: string;
  /** Identifies the user, with the same value in every namespace. */
  ownerKey: string;
  email: string | null;
}

export interface AccountPlace {
  accountScope: Pick<ForgebayAccountScope, "accountKey">;
  homeDir?: string;
}

interface ProjectPlace extends AccountPlace {
  projectId: string;
}

export function resolveForgebayAccountsDir({ homeDir }: Pick<AccountPlace, "homeDir"> = {}): string {
  return join(resolveForgebayDir(homeDir), "accounts");
}

export function resolveForgebayAccountDir({ accountScope, homeDir }: AccountPlace): string {
  return join(resolveForgebayAccountsDir({ homeDir }), accountScope.accountKey);
}

export function resolveForgebayAccountMetadataPath(place: AccountPlace): string {
  return join(resolveForgebayAccountDir(place), "account.json");
}

export function resolveForgebayAccountRegistryPath(place: AccountPlace): string {
  return join(resolveForgebayAccountDir(place), "registry.json");
}

export function resolveForgebayAccountProjectsDir(place: AccountPlace): string {
  return join(resolveForgebayAccountDir(place), "projects");
}

export function resolveForgebayAccountProjectDir({ projectId, ...place }: ProjectPlace): string {
  return join(resolveForgebayAccountProjectsDir(place), assertProjectId(projectId));
}

export function resolveForgebayAccountSshDir(place: AccountPlace): string {
  return join(resolveForgebayAccountDir(place), "ssh");
}

export function resolveForgebayAccountCodexDir(place: AccountPlace): string {
  return join(resolveForgebayAccountDir(place), "codex");
}

export function resolveForgebayAccountCodexAuthHome(place: AccountPlace): string {
  return join(resolveForgebayAccountCodexDir(place), "auth");
}

/** Lies outside the account's folder: gpg may put its sockets there, whose paths must be short. */
export function resolveForgebayAccountGitSigningDir({ accountScope, homeDir }: AccountPlace): string {
  return join(resolveForgebayDir(homeDir), "gs", "a", accountScope.accountKey.slice(0, 16));
}
