import type { DatabaseFailureKind } from "./database-failure-kind.ts";

/** What a failed copy of a database tells about itself, beside its message; `toRedactedError` stores some of it. */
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

/** The plan's description of a database can't be used, and people may read why. */
export function createDatabaseCandidateError(message: string): DatabaseError {
  return createDatabaseError(message, { userMessage: message });
}
