import { CodedError } from "@orvane/forgebay-core/coded-error";

/** For each error code, the step that failed and the message for users. */
const FAILURES = {
  browser_open_failed: ["browser_open", "Orvane couldn’t open Claude sign-in in your browser. Connect again to retry."],
  callback_missing_code: ["callback", "Claude sign-in returned without an authorization code. Connect again to retry."],
  callback_server_closed: ["callback_server", "Claude sign-in was interrupted. Connect again to retry."],
  callback_server_failed: [
    "callback_server",
    "Orvane couldn’t start the Claude sign-in callback. Connect again to retry.",
  ],
  callback_state_mismatch: ["callback", "Claude sign-in returned an invalid response. Connect again to retry."],
  token_exchange_failed: ["token_exchange", "Claude sign-in could not be completed. Connect again to retry."],
  token_response_invalid: [
    "token_response",
    "Claude sign-in returned an invalid token response. Connect again to retry.",
  ],
} as const;

export type DesktopClaudeOauthErrorCode = keyof typeof FAILURES;

/** Only its message, code, stage and context may leave the client: the cause may hold secrets. */
export class DesktopClaudeOauthError extends CodedError<DesktopClaudeOauthErrorCode> {
  override readonly name = "DesktopClaudeOauthError";
  readonly stage: string;
  readonly context: object;

  constructor(code: DesktopClaudeOauthErrorCode, { cause, context = {} }: { cause?: unknown; context?: object } = {}) {
    const [stage, message] = FAILURES[code];
    super(message, code, cause === undefined ? undefined : { cause });
    this.stage = stage;
    this.context = context;
  }
}
