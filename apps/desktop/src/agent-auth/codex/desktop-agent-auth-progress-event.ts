/** What the person needs while a Codex sign-in waits for them. */
export type DesktopAgentAuthProgressEvent =
  | { type: "codex_browser_login_url"; loginUrl: string }
  | { type: "codex_device_code"; verificationUrl: string; userCode: string };
