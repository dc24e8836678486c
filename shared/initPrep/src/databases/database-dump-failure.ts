/*
 * Turns failed copies of databases into records for pages and into one error that stands for them
 * together. Each failure pairs a database with what was thrown, whose fields are read as those of
 * a `DatabaseError` without a check, so absent fields lead to fallbacks. The combined error names
 * each database in its message, but takes its code, reason and text for people from the most
 * important group of failures. The separate records travel along on that error.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import {
  DATABASE_DUMP_FAILED_ERROR_CODE,
  DATABASE_DUMP_TOOL_ADVICE,
  DATABASE_DUMP_TOOL_MISSING_ERROR_CODE,
} from "./database-dump-errors.ts";
import { createDatabaseError, type DatabaseError, type DatabaseErrorFields } from "./database-error.ts";
import type { DatabaseFailureKind } from "./database-failure-kind.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";

/** One database that couldn't be copied, as pages see it. */
export interface DatabaseDumpFailure {
  /**
   * Null if the id is empty or blank.
   */
  candidateId: string | null;
  label: string;
  engine: "postgres" | "mysql" | null;
  /**
   * Null for errors that carry no code, such as those from `createDatabaseCandidateError`.
   */
  code: string | null;
  /**
   * Null if the error names no kind at all. This differs from "unknown", which a failed dump run
   * gets if no cause was given.
   */
  failureKind: DatabaseFailureKind | null;
  userMessage: string;
}

export interface FailedDatabaseDump {
  candidate: DatabaseCandidate;
  /**
   * Must not be null or undefined, since its fields are read directly.
   */
  error: unknown;
}

export function createPublicDatabaseDumpFailure({ candidate, error }: FailedDatabaseDump): DatabaseDumpFailure {
  const { displayLabel, engine, id } = candidate;
  const { desktopDatabaseFailureKind, desktopInitErrorCode, userMessage } = error as DatabaseError;
  // Picks single fields, so the error's own message isn't part of the record; the preflight adds
  // it by itself. A label of only spaces counts as missing: with the id "shop" the label becomes
  // "shop", and without an id "database".
  return {
    candidateId: id.trim() ? id : null,
    label: displayLabel.trim() ? displayLabel : id || "database",
    engine: engine === "postgres" || engine === "mysql" ? engine : null,
    code: desktopInitErrorCode ?? null,
    failureKind: desktopDatabaseFailureKind ?? null,
    userMessage:
      userMessage ??
      "Setup could not copy this database. Check that it is running and that the selected connection works, then retry.",
  };
}

/** Combines the failures of several databases into one error. */
export function createDatabaseDumpFailureError(failures: readonly FailedDatabaseDump[]): DatabaseError {
  // The list keeps the order of `failures` and holds all of them, even where the shared code and
  // text describe just one group.
  return Object.assign(createDatabaseError(formatDatabaseDumpFailureMessage(failures), describeTogether(failures)), {
    desktopDatabaseDumpFailures: failures.map(createPublicDatabaseDumpFailure),
  });
}

function formatDatabaseDumpFailureMessage(failures: readonly FailedDatabaseDump[]): string {
  const subject = failures.length === 1 ? "an approved database" : "approved databases";
  // Two failures read like "Shop: first reason; Blog: second reason" after the colon of the
  // sentence below.
  const reasons = failures.map(
    ({ candidate: { displayLabel, id }, error }) => `${displayLabel || id || "database"}: ${errorMessage(error)}`,
  );
  return `Database dump creation failed for ${subject}: ${reasons.join("; ")}`;
}

/** Describes the most important failures: first missing tools, then failed ones, then the rest. */
function describeTogether(failures: readonly FailedDatabaseDump[]): DatabaseErrorFields {
  const errors = failures.map(({ error }) => error as DatabaseError);
  // The first result that isn't null wins, so the order of the calls is the priority. If mysqldump
  // is missing for one database and pg_dump failed for another, the combined error reports the
  // missing mysqldump with the advice for that tool.
  return (
    describeTools(errors, DATABASE_DUMP_TOOL_MISSING_ERROR_CODE, {
      advice: "missing",
      severalTools:
        "Install the missing database dump tools, make sure they are available on PATH, then retry the database copy.",
    }) ??
    describeTools(errors, DATABASE_DUMP_FAILED_ERROR_CODE, {
      advice: "failed",
      severalTools:
        "Fix the failed database dump commands, then retry. To proceed without local database data, change the database copies to skip.",
    }) ??
    describeSingle(errors)
  );
}

function describeTools(
  errors: readonly DatabaseError[],
  code: string,
  texts: { advice: "missing" | "failed"; severalTools: string },
): DatabaseErrorFields | null {
  const failed = errors.filter(({ desktopInitErrorCode }) => desktopInitErrorCode === code);
  // The set removes repeated tools. Two databases that both lack pg_dump leave one tool and its
  // own advice; pg_dump and mysqldump together give "multiple" and the shared text.
  const [tool, ...others] = new Set(
    failed.map(({ desktopInitErrorReason }) => desktopInitErrorReason as DatabaseDumpToolName),
  );
  // No failure has this code, so null lets the caller go on to its next choice.
  if (!tool) return null;
  return {
    desktopInitErrorCode: code,
    desktopInitErrorReason: others.length > 0 ? "multiple" : tool,
    userMessage: others.length > 0 ? texts.severalTools : DATABASE_DUMP_TOOL_ADVICE[tool][texts.advice],
  };
}

function describeSingle([error, ...others]: readonly DatabaseError[]): DatabaseErrorFields {
  // With several failures left, no single one can speak for the others, so the combined error gets
  // no fields. `error` is undefined if the list is empty.
  if (!error?.desktopInitErrorCode || others.length > 0) return {};
  const { desktopInitErrorCode, desktopInitErrorReason, userMessage } = error;
  // The kind of failure isn't copied here; it remains available in the record of the database.
  return { desktopInitErrorCode, desktopInitErrorReason, userMessage };
}
