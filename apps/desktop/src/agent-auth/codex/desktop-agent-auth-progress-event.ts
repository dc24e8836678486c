/** The address, and the code if there is one, with which the person continues a Codex sign-in. */
export type DesktopAgentAuthProgressEvent =
  | { type: "codex_browser_login_url"; loginUrl: string }
  | { type: "codex_device_code"; verificationUrl: string; userCode: string };
