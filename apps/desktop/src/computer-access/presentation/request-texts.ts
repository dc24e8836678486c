/*
 * Turns the facts of a computer-access request, and of the item to be copied, into the sentences
 * shown to the person. The functions are pure: they take just the fields they need and return
 * text, or a list of toned texts for the copy warnings. Sizes, times and counts are put into words
 * by helpers at the end, which choose the unit and the plural.
 */
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";

export interface CopyWarning {
  tone: "notice" | "warning";
  text: string;
}

/** The person's phone shows the same texts, word for word. */
export function describeComputerRequestRisk({
  forgebayName,
  operation,
  sourceRole,
}: Pick<ComputerAccessRequest, "operation"> &
  Pick<ComputerAccessRequest["display"], "forgebayName" | "sourceRole">): string {
  if (operation === "run") {
    return "It will run as you, with your files, network, SSH keys, and any apps or tools you're signed in to.";
  }
  // Whatever isn't a run is worded as a copy, so another kind of operation would need its own
  // branch above this line.
  return sourceRole === "primary"
    ? "A copy will be saved on this project's Template box, and forgebays made from its next snapshot will have it too."
    : `A copy will be saved on ${forgebayName}, where its agents can read it.`;
}

export function describeCopyWarnings({
  cloudOnlyCount,
  sensitive,
}: Pick<CopyableItem, "cloudOnlyCount" | "sensitive">): CopyWarning[] {
  const warnings: CopyWarning[] = [];
  if (sensitive) warnings.push({ tone: "warning", text: "This folder can hold keys or passwords." });
  if (cloudOnlyCount > 0) {
    const text =
      cloudOnlyCount === 1
        ? "1 file is stored only in the cloud, so copying will download it first."
        : `${cloudOnlyCount} files are stored only in the cloud, so copying will download them first.`;
    warnings.push({ tone: "notice", text });
  }
  return warnings;
}

export function describeCopySize({
  fileCount,
  itemKind,
  sizeBytes,
}: Pick<CopyableItem, "fileCount" | "itemKind" | "sizeBytes">): string {
  const size = formatComputerBytes(sizeBytes);
  // The count is left out for a single file, where it would add nothing: a folder gives "3 files,
  // 1.5 KB", a file just "1.5 KB".
  return itemKind === "file" ? size : `${count(fileCount, "file")}, ${size}`;
}

export function formatComputerTimeout(timeoutMs: number): string {
  const seconds = Math.round(timeoutMs / 1000);
  // Minutes are used just for whole ones: 120000 ms gives "2 minutes", while 90000 ms stays "90
  // seconds".
  return seconds < 60 || seconds % 60 !== 0 ? count(seconds, "second") : count(seconds / 60, "minute");
}

export function formatComputerBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`;
  // Units are steps of 1024, so 1536 bytes gives "1.5 KB".
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

function count(amount: number, unit: string): string {
  return `${amount} ${unit}${amount === 1 ? "" : "s"}`;
}
