import { basename } from "node:path";
import { isDesktopInitEnvStagingId } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { asRecord, type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import {
  isAppEntrypoint,
  isBackgroundService,
  isDatabaseCopyCandidate,
  isExternalConfigEntry,
  isExternalDependency,
  isSetupFileEntry,
} from "../plan/scan-entry-shapes.ts";
import type { ReviewEnvFileEntry, SetupPlan } from "../plan/setup-plan.ts";
import { createDesktopInitRequestValidationError } from "../state/request-validation-error.ts";

/** The version of the plan that the machine gets. The scans' plan has a version of its own. */
const APPROVED_PLAN_SCHEMA_VERSION = 1;

/** Reads the approved plan that a page sends. `bindPlanToKnownFiles` checks which files it may name. */
export function normalizeApprovedPlan(value: unknown): SetupPlan {
  const sent = asRecord(value);
  if (!sent) throw createDesktopInitRequestValidationError("Approved setup plan is required.");
  const agentInstructions = readText(sent.agentInstructions);
  const services = readRecord(sent.services);
  return {
    schemaVersion: APPROVED_PLAN_SCHEMA_VERSION,
    ...(agentInstructions && { agentInstructions }),
    envFiles: takeList(sent, "envFiles").flatMap((entry) => normalizeApprovedEnvFile(entry) ?? []),
    secretFiles: readList(sent, "secretFiles", isSetupFileEntry),
    extraArtifacts: readList(sent, "extraArtifacts", isSetupFileEntry),
    externalDependencies: readList(sent, "externalDependencies", isExternalDependency),
    externalConfigs: readList(sent, "externalConfigs", isExternalConfigEntry),
    databaseCopies: readList(sent, "databaseCopies", isDatabaseCopyCandidate),
    services: {
      appEntrypoints: readList(services, "appEntrypoints", isAppEntrypoint),
      backgroundServices: readList(services, "backgroundServices", isBackgroundService),
    },
  };
}

/** Null for an entry without a path, or without the id of the file's copy. */
function normalizeApprovedEnvFile(value: unknown): ReviewEnvFileEntry | null {
  const sent = readRecord(value);
  const [id, path] = [readText(sent.id), readText(sent.path)];
  if (!isDesktopInitEnvStagingId(id) || !path) return null;
  return {
    id,
    name: readText(sent.name) || basename(path) || "env",
    path,
    source: sent.source === "user" ? "user" : "agent",
    scope: sent.scope === "external" ? "external" : "repo",
    usage: typeof sent.usage === "string" ? sent.usage : null,
  };
}

function readList<Entry>(
  from: Readonly<JsonRecord>,
  name: string,
  isEntry: (value: unknown) => value is Entry,
): Entry[] {
  const entries = takeList(from, name);
  if (entries.every(isEntry)) return entries;
  throw createDesktopInitRequestValidationError(`Approved setup plan is invalid: ${name}.`);
}

function takeList(from: Readonly<JsonRecord>, name: string): unknown[] {
  const list = from[name];
  return Array.isArray(list) ? list : [];
}
