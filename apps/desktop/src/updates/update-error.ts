import { CodedError } from "@orvane/forgebay-core/coded-error";

/** A failed update; the message is for the user, the code groups the reports. */
export class UpdateError extends CodedError {
  override readonly name = "UpdateError";
}
