export interface DeviceCodePrompt {
  verificationUrl: string;
  userCode: string;
}

const ESCAPE = String.fromCharCode(0x1b);
const BELL = String.fromCharCode(0x07);
/** Links and titles, colours, anything else. */
const ESCAPE_SEQUENCES = new RegExp(
  `${ESCAPE}(?:\\][^${ESCAPE}${BELL}]*(?:${BELL}|${ESCAPE}\\\\)|\\[[0-?]*[ -/]*[@-~]|[@-Z\\\\-_])`,
  "g",
);
/** Not a part of a path: the CLI may name its folder before it shows the code. */
const USER_CODE = /(?<![\w./\\-])[A-Z0-9]{4,}(?:-[A-Z0-9]{4,})+(?![\w/\\-])/;

/** Finds the address and the code that the Codex CLI asks a person to use, in whole lines; null while one is missing. */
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
