import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readFileIfPresent, writeEvenOnFullDisk } from "@orvane/forgebay-core/private-file";
import { isText, readRecord } from "@orvane/forgebay-core/read-value";
import { parsePrivateJson } from "./parse-private-json.ts";

/** A map, since keys come from the page, and "__proto__" must be a key like any other. */
export type DesktopAuthValues = Map<string, string>;

/** Where the token store keeps its entries. */
export interface TokenFile {
  read(): Promise<DesktopAuthValues>;
  write(values: DesktopAuthValues): Promise<void>;
  migrateLegacyFile(): Promise<void>;
}

export function createPlainTokenFile(path: string): TokenFile {
  const readPlain = createPlainReader(path);
  return {
    read: async () => (await readPlain()) ?? new Map(),
    write: (values) => writeEvenOnFullDisk(path, JSON.stringify(Object.fromEntries(values), null, 2)),
    migrateLegacyFile: async () => {},
  };
}

/** Gives null for a missing or a damaged file. The next write replaces a damaged one, and its tokens are lost. */
export function createPlainReader(path: string): () => Promise<DesktopAuthValues | null> {
  let isDamaged = false;
  return async () => {
    const text = await readFileIfPresent(path);
    try {
      return text && parseDesktopAuthValues(text.toString());
    } catch (error) {
      if (!isDamaged) console.error("[desktop-auth] storage could not be read", { error: errorMessage(error) });
      isDamaged = true;
      return null;
    }
  };
}

/** Gives an empty map for JSON other than an object of strings. Throws for text that isn't JSON. */
export function parseDesktopAuthValues(text: string): DesktopAuthValues {
  const parsed = parsePrivateJson(text, "The stored sign-in");
  const entries = Object.entries(readRecord(parsed));
  const isTextEntry = (entry: [string, unknown]): entry is [string, string] => isText(entry[1]);
  return new Map(entries.every(isTextEntry) ? entries : []);
}
