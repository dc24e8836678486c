/** A failed update; the message is for the user, the code groups the reports. */
export class UpdateError extends Error {
  override readonly name = "UpdateError";
  readonly code: string;

  constructor(message: string, code: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
