import { CodedError } from "@orvane/forgebay-core/coded-error";

const NOT_FINISHED = "ChatGPT sign-in didn’t finish. Try again.";

export const CHATGPT_SIGN_IN_MESSAGES = {
  callback_port_unavailable:
    "ChatGPT sign-in couldn’t start because another sign-in may be in progress on this computer. Finish or close it, then try again.",
  authorization_denied: "ChatGPT didn’t approve the sign-in. Try again.",
  callback_missing_code: NOT_FINISHED,
  token_exchange_failed: NOT_FINISHED,
  token_response_invalid: NOT_FINISHED,
  credential_save_failed: "You signed in to ChatGPT, but Orvane couldn’t save the sign-in. Try again.",
  canceled: "ChatGPT sign-in was canceled.",
  timed_out: "ChatGPT sign-in timed out. Try again.",
};

export type ChatGptBrowserSignInErrorCode = keyof typeof CHATGPT_SIGN_IN_MESSAGES;

/** The message is for users. The original error is the cause, which may contain secrets. */
export class ChatGptBrowserSignInError extends CodedError<ChatGptBrowserSignInErrorCode> {
  override readonly name = "ChatGptBrowserSignInError";

  constructor(code: ChatGptBrowserSignInErrorCode, cause?: unknown) {
    super(CHATGPT_SIGN_IN_MESSAGES[code], code, cause === undefined ? undefined : { cause });
  }
}
