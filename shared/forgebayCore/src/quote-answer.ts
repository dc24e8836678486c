const LONGEST_QUOTE = 2_000;

/** What an error may repeat of an answer: its beginning, without the secrets that were just sent. */
export function quoteAnswer(answer: string, secrets: readonly string[] = []): string {
  let quote = answer;
  for (const secret of secrets) if (secret) quote = quote.replaceAll(secret, "(left out)");
  return quote.length > LONGEST_QUOTE ? `${quote.slice(0, LONGEST_QUOTE)}…` : quote;
}
