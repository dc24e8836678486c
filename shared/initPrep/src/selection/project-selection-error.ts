/** Why a folder, a selection or a name is refused, for people and programs. */
export interface ProjectSelectionError {
  /** What the person can do. */
  action: string;
  code: string;
  details: Record<string, unknown>;
  message: string;
}

/** Thrown to end a validation. The caller gets it as the result's `error`, not as an exception. */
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
