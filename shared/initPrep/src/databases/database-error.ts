import type { DatabaseFailureKind } from "./database-failure-kind.ts";

/** The details of a failed database copy, beside its message. `toRedactedError` stores some of them. */
export interface DatabaseErrorFields {
  desktopInitErrorCode?: string;
  /** The tool that failed, or "multiple". */
  desktopInitErrorReason?: string;
  userMessage?: string;
  desktopDatabaseFailureKind?: DatabaseFailureKind;
}

export type DatabaseError = Error & DatabaseErrorFields;

export function createDatabaseError(message: string, fields: DatabaseErrorFields): DatabaseError {
  return Object.assign(new Error(message), fields);
}

/** The error for a database that can't be copied as the plan describes it. People get to read the message. */
export function createDatabaseCandidateError(message: string): DatabaseError {
  return createDatabaseError(message, { userMessage: message });
}
