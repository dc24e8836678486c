const LONGEST_ANSWER = 1_048_576;

/** Returns the text of a response, or its first megabyte: a server may go on sending for ever. */
export async function readAnswerText(response: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  let length = 0;
  // Leaving the loop also ends the request.
  for await (const bytes of response.body ?? []) {
    text += decoder.decode(bytes, { stream: true });
    length += bytes.length;
    if (length > LONGEST_ANSWER) break;
  }
  return text + decoder.decode();
}
