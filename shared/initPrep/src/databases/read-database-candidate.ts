/*
 * Builds a complete candidate from an untyped value by replacing whatever is missing or has the
 * wrong type. Required texts become empty, lists become empty and optional fields become null, so
 * later code can read nested fields without checking that they exist. Nothing is reported here;
 * whether the values make sense is left to the code that uses them.
 */
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";

/** Reads a candidate from a page. If fields are missing, only the copy of this database fails, with a clear message. */
export function readDatabaseCandidate(value: unknown): DatabaseCandidate {
  const candidate = readRecord(value);
  const source = readRecord(candidate.source);
  const found = readRecord(source.resolvedNonSecret);
  const target = readRecord(candidate.target);
  const restoreHint = readRecord(candidate.restoreHint);
  // Names each field, so extra ones are dropped. Values aren't converted: only a real `true`
  // allows automation, and a port sent as the text "5432" becomes null.
  return {
    id: readString(candidate.id),
    engine: readString(candidate.engine),
    displayLabel: readString(candidate.displayLabel),
    canAutomate: candidate.canAutomate === true,
    confidence: readString(candidate.confidence),
    evidence: readList(candidate.evidence).map(readString),
    source: {
      kind: readString(source.kind),
      refs: readList(source.refs)
        .map(readRecord)
        .map(({ kind, role, value }) => ({ kind: readString(kind), role: readString(role), value: readString(value) })),
      resolvedNonSecret: {
        host: readString(found.host) || null,
        port: typeof found.port === "number" ? found.port : null,
        database: readString(found.database) || null,
        username: readString(found.username) || null,
        schema: readString(found.schema) || null,
        sslMode: readString(found.sslMode) || null,
      },
      locality: readString(source.locality),
    },
    target: { mode: readString(target.mode), ref: readString(target.ref) || null },
    restoreHint: {
      commandFamily: readString(restoreHint.commandFamily),
      expectedFormat: readString(restoreHint.expectedFormat),
    },
    skipReason: readString(candidate.skipReason) || null,
  };
}

function readList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/**
 * The number 5 gives "", not "5". Where callers add `|| null`, an empty text becomes null as well.
 */
function readString(value: unknown): string {
  return typeof value === "string" ? value : "";
}
