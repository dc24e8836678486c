/** Parses JSON that may hold tokens. Unlike the parser's own error, the error thrown here quotes none of the text. */
export function parsePrivateJson(text: string, description: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError(`${description} is not valid JSON.`);
  }
}
