/** Why a folder, a selection or a name can't be taken, for people and programs. */
export interface ProjectSelectionError {
  /** What the person can do. */
  action: string;
  code: string;
  details: Record<string, unknown>;
  message: string;
}

/** Ends a validation with an answer. */
export class DesktopProjectSelectionValidationError extends Error implements ProjectSelectionError {
  override readonly name = "DesktopProjectSelectionValidationError";
  readonly action: string;
  readonly code: string;
  readonly details: Record<string, unknown>;

  constructor({
    action,
    code,
    details = {},
    message,
  }: Omit<ProjectSelectionError, "details"> & Partial<ProjectSelectionError>) {
    super(message);
    this.action = action;
    this.code = code;
    this.details = details;
  }
}
