import { readFile } from "node:fs/promises";
import { request } from "node:https";
import { text } from "node:stream/consumers";
import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";

/** Posts `URLSearchParams` as a form, and any other object as JSON. */
export type AskProvider = (url: string, body: object) => Promise<{ status: number; body: JsonRecord }>;

/** Lets the service itself send requests to the providers, by the host names that the real service uses. */
export async function createAskProvider({
  port,
  storeFile,
}: {
  port: number;
  storeFile: string;
}): Promise<AskProvider> {
  const ca = await readFile(storeFile);
  return async (url, body) => {
    const { hostname, pathname } = new URL(url);
    const [type, content] =
      body instanceof URLSearchParams
        ? ["application/x-www-form-urlencoded", body.toString()]
        : ["application/json", JSON.stringify(body)];
    const answer = await new Promise<import("node:http").IncomingMessage>((resolve, reject) => {
      const headers = { host: hostname, "content-type": type };
      request({ host: "127.0.0.1", port, path: pathname, method: "POST", servername: hostname, ca, headers }, resolve)
        .once("error", reject)
        .setTimeout(5_000, () => reject(new Error("The provider doesn't answer.")))
        .end(content);
    });
    return { status: answer.statusCode ?? 0, body: readRecord(JSON.parse((await text(answer)) || "{}")) };
  };
}
