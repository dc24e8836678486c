import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import { withoutManagedConfigs } from "./is-managed-config-path.ts";
import { createEmptyScanOutput } from "./scan-output.ts";
import type { ScanOutputs, SetupPlan } from "./setup-plan.ts";

/** What each scan found, in one plan. A file that two scans name is listed once. */
export function mergeSetupScans({
  databases,
  envAndSecrets,
  external,
  extraArtifacts,
  services,
}: {
  databases: ScanOutputs["databases"];
  envAndSecrets: ScanOutputs["env_and_secrets"];
  external: ScanOutputs["external_config"];
  extraArtifacts: ScanOutputs["extra_artifacts"];
  services: ScanOutputs["services"];
}): SetupPlan {
  const envFiles = tidy(envAndSecrets.envFiles, "path");
  const secretFiles = tidy(envAndSecrets.secretFiles, "path", envFiles);
  const externalConfigs = tidy(withoutManagedConfigs(external.externalConfigs), "path", envFiles);
  return {
    schemaVersion: 5,
    envFiles,
    secretFiles,
    extraArtifacts: tidy(extraArtifacts.extraArtifacts, "path", [...envFiles, ...secretFiles, ...externalConfigs]),
    externalDependencies: tidy(external.externalDependencies, "name"),
    externalConfigs,
    databaseCopies: databases.databaseCandidates,
    services: { appEntrypoints: services.appEntrypoints, backgroundServices: services.backgroundServices },
  };
}

/** Scans without an output add nothing to the plan. */
export function mergeDesktopLocalCodexScanOutputs({
  scanOutputs,
}: {
  scanOutputs: Readonly<Partial<ScanOutputs>>;
}): SetupPlan {
  return mergeSetupScans({
    databases: scanOutputs.databases ?? createEmptyScanOutput("databases"),
    envAndSecrets: scanOutputs.env_and_secrets ?? createEmptyScanOutput("env_and_secrets"),
    external: scanOutputs.external_config ?? createEmptyScanOutput("external_config"),
    extraArtifacts: scanOutputs.extra_artifacts ?? createEmptyScanOutput("extra_artifacts"),
    services: scanOutputs.services ?? createEmptyScanOutput("services"),
  });
}

/** Sorts the entries, and drops those whose key is empty, repeated or taken by another list. */
function tidy<Key extends string, Entry extends Record<Key, string>>(
  entries: readonly Entry[],
  key: Key,
  taken: readonly Record<Key, string>[] = [],
): Entry[] {
  const seen = new Set(taken.map((entry) => entry[key]));
  const kept = entries.filter((entry) => {
    const isNew = entry[key] && !seen.has(entry[key]);
    seen.add(entry[key]);
    return isNew;
  });
  return kept.sort((a, b) => compareTexts(a[key], b[key]));
}
