/*
 * Lists untracked database and data files with their sizes. One command finds them and prints each
 * size in kilobytes under the file's path, and the file's ending then decides how it is described.
 */
import type { ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { findUntracked, forEachFile, readSections } from "../file-commands.ts";
import type { Assignment, ScanStep } from "../scan.ts";

const DATABASES = ["*.sqlite", "*.sqlite3", "*.db", "*.duckdb"];
const DATA = ["*.parquet", "*.onnx", "*.gguf", "*.safetensors"];

export function* findExtraArtifacts({
  places,
}: Assignment): Generator<ScanStep, ScanOutputs["extra_artifacts"], string> {
  const sizes = yield {
    say: "Looking for data that git leaves behind and that no command makes again.",
    run: forEachFile(findUntracked(places, [...DATABASES, ...DATA]), `du -k "$file" | cut -f 1`),
  };
  const extraArtifacts = readSections(sizes).map(([path, [size]]) => {
    // Without its star, a pattern is a plain ending: "*.db" becomes ".db".
    const isDatabase = DATABASES.some((pattern) => path.endsWith(pattern.slice(1)));
    return { path, name: null, description: `${isDatabase ? "Database in a file" : "Data"}, ${size} KB.` };
  });
  return { schemaVersion: 2, extraArtifacts, scanFullyCompleted: true };
}
