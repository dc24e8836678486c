/** The environment variable with the CLI's token has this prefix and a random ending. */
export const CODEX_LOCAL_RENDERER_AUTH_ENV_PREFIX = "ORVANE_CODEX_REMOTE_TOKEN_";

/** Makes the CLI show a thread that runs elsewhere, or start a new one there if `threadId` is null. */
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
    // By default, the CLI delays each key by 20 ms to tell typing from pasting. The page's terminal marks pasted text.
    ...["-c", "disable_paste_burst=true"],
    ...(threadId === null ? [] : ["resume", threadId]),
    ...["--remote", remoteUrl, "--remote-auth-token-env", tokenVariable],
  ];
}
