import { isObject } from "@orvane/forgebay-core/read-value";

const DIAGNOSTIC_LIMIT = 4_000;

// biome-ignore lint/suspicious/noControlCharactersInRegex: programs colour their output with it.
const TERMINAL_COLORS = /\x1b\[[\d;]*[A-Za-z]/g;

export function stripTerminalColors(text: string): string {
  return text.replace(TERMINAL_COLORS, "");
}

/** The end of what a program wrote, where its reason stands; null when it wrote nothing. */
export function truncateDiagnosticText(text: string, limit = DIAGNOSTIC_LIMIT): string | null {
  const plain = stripTerminalColors(text).trim();
  return (plain.length > limit ? `...${plain.slice(-limit)}` : plain) || null;
}

/** An error as a scan's own log keeps it. */
export function serializeErrorLike(error: unknown): object {
  if (!(error instanceof Error)) {
    const text = String(error);
    return { name: null, message: truncateDiagnosticText(text) ?? text, code: null, stack: null };
  }
  const fields: Readonly<Record<string, unknown>> = isObject(error) ? error : {};
  const { code = null, desktopInitErrorCode = null, desktopInitErrorReason = null, desktopInitRawDiagnostic } = fields;
  return {
    name: error.name,
    message: error.message,
    code,
    desktopInitErrorCode,
    desktopInitErrorReason,
    desktopInitRawDiagnostic:
      typeof desktopInitRawDiagnostic === "string" ? truncateDiagnosticText(desktopInitRawDiagnostic) : null,
    stack: truncateDiagnosticText(error.stack || error.message),
  };
}
