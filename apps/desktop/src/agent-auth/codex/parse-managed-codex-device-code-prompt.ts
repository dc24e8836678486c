export interface DeviceCodePrompt {
  verificationUrl: string;
  userCode: string;
}

const ESCAPE = String.fromCharCode(0x1b);
const BELL = String.fromCharCode(0x07);
/** Terminal escape sequences: links and titles, colours, then all others. */
const ESCAPE_SEQUENCES = new RegExp(
  `${ESCAPE}(?:\\][^${ESCAPE}${BELL}]*(?:${BELL}|${ESCAPE}\\\\)|\\[[0-?]*[ -/]*[@-~]|[@-Z\\\\-_])`,
  "g",
);
/** A code such as ABCD-12345. It isn't part of a path: the CLI may print its folder before the code. */
const USER_CODE = /(?<![\w./\\-])[A-Z0-9]{4,}(?:-[A-Z0-9]{4,})+(?![\w/\\-])/;

/**
 * Finds the address and the code that the Codex CLI asks the user to use; null while either is missing. Pass only whole
 * lines.
 */
export function parseManagedCodexDeviceCodePrompt(lines: string): DeviceCodePrompt | null {
  const text = lines.replace(ESCAPE_SEQUENCES, "");
  const verificationUrl = findVerificationUrl(text);
  const [userCode] = USER_CODE.exec(text) ?? [];
  return verificationUrl && userCode ? { verificationUrl, userCode } : null;
}

function findVerificationUrl(text: string): string | undefined {
  for (const word of text.split(/\s+/)) {
    const start = word.search(/https?:\/\//);
    const end = [...word.matchAll(/\/codex\/device(?!\w)/g)].at(-1);
    if (start >= 0 && end && end.index > start) return word.slice(start, end.index + end[0].length);
  }
  return undefined;
}
