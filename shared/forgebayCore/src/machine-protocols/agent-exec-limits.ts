export const AGENT_EXEC_MAX_TIMEOUT_MS = 20 * 60_000;
/** Output cap of a command that names none. */
export const AGENT_EXEC_DEFAULT_MAX_OUTPUT_BYTES = 1024 ** 2;
export const AGENT_EXEC_MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
export const AGENT_EXEC_MAX_STDIN_BYTES = 4 * 1024 ** 2;
export const AGENT_EXEC_MAX_ARG_BYTES = 64 * 1024;
