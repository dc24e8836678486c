import { readFileIfPresent, writePrivateFile } from "@orvane/forgebay-core/private-file";
import { isText, readRecord } from "@orvane/forgebay-core/read-value";
import { parsePrivateJson } from "./parse-private-json.ts";

/** Keys come from the page, so "__proto__" must be a key like any other. */
export type DesktopAuthValues = Map<string, string>;

/** Where the token store keeps its entries. */
export interface TokenFile {
  read(): Promise<DesktopAuthValues>;
  write(values: DesktopAuthValues): Promise<void>;
  migrateLegacyFile(): Promise<void>;
}

export function createPlainTokenFile(path: string): TokenFile {
  return {
    async read() {
      const text = await readFileIfPresent(path);
      return text ? parseDesktopAuthValues(text.toString()) : new Map();
    },
    write: (values) => writePrivateFile(path, JSON.stringify(Object.fromEntries(values), null, 2)),
    migrateLegacyFile: async () => {},
  };
}

/** Anything but an object of texts reads as empty; text that isn't JSON is an error. */
export function parseDesktopAuthValues(text: string): DesktopAuthValues {
  const parsed = parsePrivateJson(text, "The stored sign-in");
  const entries = Object.entries(readRecord(parsed));
  const isTextEntry = (entry: [string, unknown]): entry is [string, string] => isText(entry[1]);
  return new Map(entries.every(isTextEntry) ? entries : []);
}
