import { createHash } from "node:crypto";
import type { GitSigningFormat } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import type { GitSigningCopyAvailability } from "./copy-availability.ts";

/** How a project's commits are signed here, and what a machine needs to sign them. */
export interface GitSigningSetupPlan {
  version: 1;
  status: "incomplete" | "not_configured" | "out_of_scope" | "ready";
  selectedMode: GitSigningMode | null;
  formats: GitSigningFormat[];
  repos: GitSigningRepoPlan[];
  profiles: GitSigningProfile[];
  copyAvailable: boolean;
  copyUnavailableReasons: string[];
  warnings: string[];
  remoteInstall: {
    configScope: "global" | "none" | "repo_local";
    signedRepoRelPaths: string[];
    unsignedRepoRelPaths: string[];
    incompleteRepoRelPaths: string[];
    outOfScopeRepoRelPaths: string[];
  };
}

export type GitSigningMode = "copy" | "create" | "skip";

export interface GitSigningRepoPlan {
  repoRelPath: string;
  repoDisplayName: string;
  localPath: string;
  commitGpgSign: boolean;
  format: GitSigningFormat | null;
  rawFormat: string | null;
  unsupportedFormat: string | null;
  userName: string | null;
  userEmail: string | null;
  signingKey: string | null;
  status: "incomplete" | "out_of_scope" | "ready" | "unsigned";
  profileId: string | null;
  reason: string | null;
  incompleteReason: string | null;
  outOfScopeReason: string | null;
  identityWarnings: string[];
}

/** A repository's plan together with its profile. The project's plan lists each profile once. */
export interface ProfiledRepoPlan extends GitSigningRepoPlan {
  profile?: GitSigningProfile;
}

/** One identity and the key with which it signs. */
export interface GitSigningProfile {
  id: string;
  format: GitSigningFormat;
  userName: string;
  userEmail: string;
  signingKey: string;
  publicKeyFingerprint: string;
  publicKeyBlock: string | null;
  publicKeyPaths: string[];
  privateKeyPath: string | null;
  gnupgHome: string | null;
  keyType: string | null;
  copyAvailability: GitSigningCopyAvailability;
  identityWarnings: string[];
}

export function buildGitSigningSetupPlan(repoPlans: readonly ProfiledRepoPlan[]): GitSigningSetupPlan {
  const listRepos = (status: GitSigningRepoPlan["status"]) =>
    repoPlans.filter((repo) => repo.status === status).map(({ repoRelPath }) => repoRelPath);
  const [signed, unsigned, incomplete, outOfScope] = [
    listRepos("ready"),
    listRepos("unsigned"),
    listRepos("incomplete"),
    listRepos("out_of_scope"),
  ];
  const ready = repoPlans.filter(({ status }) => status === "ready");
  const found = ready.flatMap(({ profile }) => profile ?? []);
  const profiles = found.filter(({ id }, index) => found.findIndex((profile) => profile.id === id) === index);
  const withoutCopy = profiles.filter(({ copyAvailability }) => !copyAvailability.available);
  const isOneForAll = signed.length === repoPlans.length && profiles.length === 1;
  return {
    version: 1,
    status: signed.length
      ? "ready"
      : incomplete.length
        ? "incomplete"
        : outOfScope.length
          ? "out_of_scope"
          : "not_configured",
    selectedMode: null,
    formats: unique(ready.flatMap(({ format }) => format ?? [])),
    repos: repoPlans.map(({ profile: _profile, ...repo }) => repo),
    profiles,
    copyAvailable: profiles.length > 0 && withoutCopy.length === 0,
    copyUnavailableReasons: unique(withoutCopy.flatMap(({ copyAvailability }) => copyAvailability.reason ?? [])),
    warnings: [
      ...unique(repoPlans.flatMap(({ identityWarnings }) => identityWarnings)),
      ...(withoutCopy.length ? ["copy_unavailable"] : []),
      ...(unsigned.length ? ["some_repos_unsigned"] : []),
      ...(incomplete.length ? ["some_repos_incomplete"] : []),
      ...(outOfScope.length ? ["some_repos_out_of_scope"] : []),
    ],
    remoteInstall: {
      configScope: signed.length === 0 ? "none" : isOneForAll ? "global" : "repo_local",
      signedRepoRelPaths: signed,
      unsignedRepoRelPaths: unsigned,
      incompleteRepoRelPaths: incomplete,
      outOfScopeRepoRelPaths: outOfScope,
    },
  };
}

/** Adds the profile's id. It is the same for the same identity and key, so repositories can share a profile. */
export function createGitSigningProfile(
  profile: Omit<GitSigningProfile, "id" | "identityWarnings">,
): GitSigningProfile {
  const { format, publicKeyFingerprint: fingerprint, signingKey, userEmail, userName } = profile;
  return {
    id: buildProfileId({ fingerprint, format, signingKey, userEmail, userName }),
    ...profile,
    identityWarnings: buildIdentityWarnings(userEmail),
  };
}

export function buildProfileId({
  fingerprint,
  format,
  signingKey,
  userEmail,
  userName,
}: Pick<GitSigningProfile, "format" | "signingKey" | "userEmail" | "userName"> & { fingerprint: string }): string {
  const text = JSON.stringify({ fingerprint, format, signingKey, userEmail, userName });
  return createHash("sha256").update(text).digest("hex").slice(0, 16);
}

/** Warns of GitHub's noreply addresses: Git hosts find a signature's account by its email address, which these hide. */
export function buildIdentityWarnings(email: string | null): string[] {
  return email?.toLowerCase().endsWith("@users.noreply.github.com") ? ["noreply_email"] : [];
}

/** Git signs with OpenPGP unless told otherwise. */
export function normalizeGitSigningFormat(rawFormat: string | null | undefined): {
  format: GitSigningFormat | null;
  unsupportedFormat: string | null;
} {
  const written = rawFormat?.trim() || "openpgp";
  const format = written.toLowerCase();
  if (format === "openpgp" || format === "ssh") return { format, unsupportedFormat: null };
  return { format: null, unsupportedFormat: written };
}

function unique<Item>(items: readonly Item[]): Item[] {
  return [...new Set(items)];
}
