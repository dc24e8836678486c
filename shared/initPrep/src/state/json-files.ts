import { writePrivateFile } from "@orvane/forgebay-core/private-file";

/** Replaces a file of the client's own as a whole. `readJsonRecord` reads it. */
export function writeJsonFile(path: string, value: unknown): Promise<void> {
  return writePrivateFile(path, `${JSON.stringify(value, null, 2)}\n`);
}
