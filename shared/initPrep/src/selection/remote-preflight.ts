import { type DesktopInitPhase, isDesktopInitPhase } from "@orvane/forgebay-core/init-contract/phases";
import {
  type DesktopInitRegistryConflict,
  type DesktopInitRegistryEntry,
  resolveDesktopInitRegistryConflict,
} from "@orvane/forgebay-core/init-contract/registry-conflict";
import { asRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { RepoIdentity } from "../project/repo-identity.ts";

const REGISTRY_STATUSES = ["local_required", "remote_ready", "complete"] as const;

export interface SelectedAgents {
  codex: boolean;
  claudeCode: boolean;
}

export const DEFAULT_SELECTED_AGENTS: SelectedAgents = { codex: true, claudeCode: true };

/** What the service is asked about a project. */
export interface RemotePreflightRequest {
  alias: string;
  origin: string | null;
  normalizedOrigin: string | null;
  projectFingerprint: string;
  projectId: string;
  repoRoot: string;
  selectedAgents: SelectedAgents;
}

export interface RemotePreflight {
  jobPhase: DesktopInitPhase | null;
  /** The conflict that the service reports, or else the one that follows from its registry entries. */
  registryConflict: DesktopInitRegistryConflict;
  /** The service's answer as it came. */
  value: unknown;
  /** Whether the service knows no setup of the project. Only then may the setup's local state be deleted. */
  confirmsNoSetup: boolean;
}

export function buildRemotePreflightRequest(
  repo: RepoIdentity,
  selectedAgents: SelectedAgents,
): RemotePreflightRequest {
  const { alias, fingerprint, normalizedOrigin, origin, projectId, repoRoot } = repo;
  return { alias, origin, normalizedOrigin, projectFingerprint: fingerprint, projectId, repoRoot, selectedAgents };
}

export function normalizeRemotePreflight(value: unknown, selectedProjectFingerprint: string): RemotePreflight {
  const answer = readRecord(value);
  const phases = [answer.jobPhase, readRecord(answer.job).phase, answer.phase].map(readText);
  const phase = phases.find(Boolean) ?? "";
  const registryConflict =
    (answer.registryConflict as DesktopInitRegistryConflict | null | undefined) ??
    resolveDesktopInitRegistryConflict({
      project: readRegistryEntry(answer.project ?? answer.registryProject),
      alias: readRegistryEntry(answer.alias ?? answer.aliasProject),
      selectedProjectFingerprint,
    });
  return {
    jobPhase: isDesktopInitPhase(phase) ? phase : null,
    registryConflict,
    value: value ?? null,
    // Any phase counts as a setup, even one that this client doesn't know: the service may be newer.
    confirmsNoSetup: asRecord(value) !== null && !answer.job && !phase && readRecord(registryConflict).kind === "none",
  };
}

function readRegistryEntry(value: unknown): DesktopInitRegistryEntry | null {
  const entry = readRecord(value);
  const alias = readText(entry.alias);
  if (!alias) return null;
  return {
    alias,
    initStatus: REGISTRY_STATUSES.find((status) => status === entry.initStatus) ?? null,
    projectFingerprint: readText(entry.projectFingerprint) || null,
  };
}
