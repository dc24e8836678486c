import { isAbsolute } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { list, record, text } from "../checks.ts";
import type { DesktopProjectDirectoryValidationRequest } from "../contract/onboarding.ts";

export function normalizeDesktopProjectDirectoryPath(value: unknown): string {
  const path = text(value, "Invalid desktop project directory path.");
  if (!isAbsolute(path)) throw new Error("Desktop project directory path must be absolute.");
  return path;
}

/** Instead of a request, pages may send only the path. */
export function normalizeDesktopProjectDirectoryValidationRequest(
  value: unknown,
): DesktopProjectDirectoryValidationRequest {
  if (typeof value === "string") return normalizeDesktopProjectDirectoryValidationRequest({ selectedPath: value });
  const request = record(value, "Invalid desktop project directory validation request.");
  const repos = readSelection(request.selectedRepoRelPaths, "Invalid desktop project selected repo paths.");
  return {
    alias: readText(request.alias) || null,
    selectedPath: normalizeDesktopProjectDirectoryPath(
      typeof request.selectedPath === "string" ? request.selectedPath : request.path,
    ),
    selectedRepoRelPaths: repos?.map((path) => path.trim()) ?? null,
    // Not trimmed: macOS keeps a folder's own icon in a file whose name ends with a carriage return.
    selectedProjectRootEntryRelPaths: readSelection(
      request.selectedProjectRootEntryRelPaths,
      "Invalid desktop project selected root entry paths.",
    ),
  };
}

/** Leaves the alias as it was typed, so that the validation can judge exactly that. */
export function normalizeDesktopProjectAliasValidationRequest(value: unknown): { alias: string } {
  const invalid = "Invalid desktop project alias validation request.";
  const alias = typeof value === "string" ? value : record(value, invalid).alias;
  if (typeof alias !== "string") throw new Error(invalid);
  return { alias };
}

function readSelection(value: unknown, message: string): string[] | null {
  if (value === null || value === undefined) return null;
  return list(value, message).map((path) => {
    if (typeof path !== "string") throw new Error(message);
    return path;
  });
}
