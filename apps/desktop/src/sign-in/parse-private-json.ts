/** Parses text that may hold tokens: unlike the parser's own error, this one quotes nothing of it. */
export function parsePrivateJson(text: string, description: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError(`${description} is not valid JSON.`);
  }
}
