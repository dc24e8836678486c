import { CodedError } from "@orvane/forgebay-core/coded-error";

export type LoopbackOauthErrorCode =
  | "authorization_url_rejected"
  | "browser_open_failed"
  | "callback_invalid"
  | "callback_timeout"
  | "canceled"
  | "flow_unavailable"
  | "listener_unavailable"
  | "superseded";

export interface LoopbackOauthErrorTexts {
  errorName: string;
  messages: Record<LoopbackOauthErrorCode, string>;
}

/** The only error with which these sign-ins fail. Only its code and message may leave the client. */
export class LoopbackOauthError extends CodedError<LoopbackOauthErrorCode> {
  override readonly name: string;

  constructor({ errorName, messages }: LoopbackOauthErrorTexts, code: LoopbackOauthErrorCode, cause?: unknown) {
    super(messages[code], code, cause === undefined ? undefined : { cause });
    this.name = errorName;
  }
}
