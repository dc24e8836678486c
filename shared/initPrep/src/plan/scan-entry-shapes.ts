import { isManagedServiceName } from "@orvane/forgebay-core/managed-service-name";
import { isFilledText, isRecord, isText } from "@orvane/forgebay-core/read-value";
import type {
  AppEntrypoint,
  BackgroundService,
  DatabaseCandidate,
  ExternalConfigEntry,
  ExternalDependency,
  SetupFileEntry,
} from "./setup-plan.ts";

export function isDatabaseCopyCandidate(value: unknown): value is DatabaseCandidate {
  return databaseCandidate(value);
}

export function isAppEntrypoint(value: unknown): value is AppEntrypoint {
  return appEntrypoint(value);
}

export function isBackgroundService(value: unknown): value is BackgroundService {
  return backgroundService(value);
}

export function isExternalDependency(value: unknown): value is ExternalDependency {
  return externalDependency(value);
}

export function isSetupFileEntry(value: unknown): value is SetupFileEntry {
  return setupFileEntry(value);
}

export function isExternalConfigEntry(value: unknown): value is ExternalConfigEntry {
  return externalConfigEntry(value);
}

type Test = (value: unknown) => boolean;

const text: Test = isText;
const filledText: Test = isFilledText;
const number: Test = Number.isFinite;
const boolean: Test = (value) => typeof value === "boolean";

const orNull =
  (test: Test): Test =>
  (value) =>
    value === null || test(value);
const optional =
  (test: Test): Test =>
  (value) =>
    value === undefined || orNull(test)(value);
const listOf =
  (test: Test): Test =>
  (value) =>
    Array.isArray(value) && value.every(test);
const record =
  (fields: Readonly<Record<string, Test>>): Test =>
  (value) =>
    isRecord(value) && Object.entries(fields).every(([name, test]) => test(value[name]));

const externalDependency = record({ name: filledText, version: optional(text), evidence: optional(text) });

const fileFields = {
  path: filledText,
  name: optional(text),
  description: optional(text),
  stagedFileId: optional(text),
};
const setupFileEntry = record(fileFields);
const externalConfigEntry = record({ ...fileFields, shellRc: optional(record({ shell: text, stagingId: text })) });

const appEntrypoint = record({ command: filledText, description: text });

const backgroundService = record({ name: isManagedServiceName, command: filledText, httpPort: orNull(number) });

const databaseCandidate = record({
  id: filledText,
  engine: text,
  displayLabel: text,
  canAutomate: boolean,
  confidence: text,
  evidence: Array.isArray,
  source: record({
    kind: text,
    refs: listOf(record({ kind: text, role: text, value: text })),
    resolvedNonSecret: record({
      host: orNull(text),
      port: orNull(number),
      database: orNull(text),
      username: orNull(text),
      schema: orNull(text),
      sslMode: orNull(text),
    }),
    locality: text,
  }),
  target: record({ mode: text, ref: orNull(text) }),
  restoreHint: record({ commandFamily: text, expectedFormat: text }),
  skipReason: orNull(text),
});
