const DIAGNOSTIC_LIMIT = 4_000;

// biome-ignore lint/suspicious/noControlCharactersInRegex: programs colour their output with it.
const TERMINAL_COLORS = /\x1b\[[\d;]*[A-Za-z]/g;

export function stripTerminalColors(text: string): string {
  return text.replace(TERMINAL_COLORS, "");
}

/** The end of a program's output, where the reason for its failure is; null if there is no output. */
export function truncateDiagnosticText(text: string, limit = DIAGNOSTIC_LIMIT): string | null {
  const plain = stripTerminalColors(text).trim();
  return (plain.length > limit ? `...${plain.slice(-limit)}` : plain) || null;
}

/** An error as a scan's own log keeps it. */
export function serializeErrorLike(error: unknown): object {
  if (!(error instanceof Error)) return { name: null, message: String(error), code: null, stack: null };
  const { code, desktopInitErrorCode, desktopInitErrorReason, desktopInitRawDiagnostic }: ErrorFields = error;
  return {
    name: error.name,
    message: error.message,
    code: code ?? null,
    desktopInitErrorCode: desktopInitErrorCode ?? null,
    desktopInitErrorReason: desktopInitErrorReason ?? null,
    desktopInitRawDiagnostic: desktopInitRawDiagnostic ?? null,
    stack: truncateDiagnosticText(error.stack || error.message),
  };
}

interface ErrorFields extends Error {
  code?: unknown;
  desktopInitErrorCode?: unknown;
  desktopInitErrorReason?: unknown;
  desktopInitRawDiagnostic?: unknown;
}
