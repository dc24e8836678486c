import type { CodexTerminalOpenResult } from "../contract/codex-terminal.ts";
import { answering, missing } from "./operation.ts";

const NO_TERMINAL = "Codex Terminal is unavailable in this desktop build.";

/** The component itself checks what pages send. */
export const codexTerminal = {
  isAvailable: answering<() => boolean>(false),
  open: missing<(request: unknown) => Promise<CodexTerminalOpenResult>>(NO_TERMINAL),
  input: missing<(request: unknown) => unknown>(NO_TERMINAL),
  resize: missing<(request: unknown) => unknown>(NO_TERMINAL),
  detach: missing<(request: unknown) => unknown>(NO_TERMINAL),
  detachAll: missing<() => void>(NO_TERMINAL),
  close: missing<(request: unknown) => unknown>(NO_TERMINAL),
  closeThread: missing<(request: unknown) => unknown>(NO_TERMINAL),
  closeAll: missing<() => unknown>(NO_TERMINAL),
};
