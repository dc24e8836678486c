import { readAnswerText } from "@orvane/forgebay-core/read-answer-text";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";

export type FetchImpl = (url: string, options: RequestInit) => Promise<Response>;

const UPLOAD_TIMEOUT_MS = 2 * 60_000;

/** Uploads a command's full output. Resolves to its storage id, if the service returns one. */
export async function uploadOutput(
  output: Buffer,
  { fetchImpl, uploadUrl }: { fetchImpl: FetchImpl; uploadUrl: string },
): Promise<string | null> {
  // The URL is secret, since it allows uploads. `fetch` would quote an invalid one in its error.
  if (!URL.canParse(uploadUrl)) throw new Error("The service gave no address for the output.");
  const response = await fetchImpl(uploadUrl, {
    method: "POST",
    headers: { "Content-Type": "text/plain; charset=utf-8" },
    body: new Uint8Array(output),
    redirect: "error",
    signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Upload failed with HTTP ${response.status}.`);
  }
  const { storageId } = readRecord(JSON.parse(await readAnswerText(response)));
  return readText(storageId) || null;
}
