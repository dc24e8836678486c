/** With a random end, the name of the variable in which the CLI finds its token. */
export const CODEX_LOCAL_RENDERER_AUTH_ENV_PREFIX = "ORVANE_CODEX_REMOTE_TOKEN_";

/** Has the CLI draw a thread that runs elsewhere; without an id, a new one. */
export function buildCodexLocalRendererArgs({
  remoteUrl,
  threadId,
  tokenVariable,
}: {
  remoteUrl: string;
  threadId: string | null;
  tokenVariable: string;
}): string[] {
  return [
    ...["-c", "check_for_update_on_startup=false", "-c", "tui.alternate_screen=always"],
    // It holds back each key for 20 ms, to tell typing from pasting. The page's terminal marks what is pasted.
    ...["-c", "disable_paste_burst=true"],
    ...(threadId === null ? [] : ["resume", threadId]),
    ...["--remote", remoteUrl, "--remote-auth-token-env", tokenVariable],
  ];
}
