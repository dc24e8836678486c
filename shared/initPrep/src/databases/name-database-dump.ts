import { safeName } from "../bundle/safe-name.ts";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";

const MAX_BASE_NAME_LENGTH = 80;

/** Names the file of a dump. Several databases may get the same name. */
export function nameDatabaseDump({
  displayLabel,
  engine,
  id,
}: Pick<DatabaseCandidate, "displayLabel" | "engine" | "id">): { baseName: string; extension: string } {
  return {
    baseName: safeName(id || displayLabel || "database").slice(0, MAX_BASE_NAME_LENGTH),
    extension: engine === "postgres" ? "dump" : "sql",
  };
}
