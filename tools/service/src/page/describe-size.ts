const UNITS = ["B", "kB", "MB", "GB", "TB"];

/** How many files there are, and how big they are as far as that is known. */
export function describeSize(fileCount: number, sizeBytes: number | null, isApproximate: boolean): string {
  const files = fileCount > 0 && `${fileCount.toLocaleString("en")} ${fileCount === 1 ? "file" : "files"}`;
  const size = sizeBytes !== null && `${isApproximate ? "over " : ""}${formatBytes(sizeBytes)}`;
  return [files, size].filter(Boolean).join(", ");
}

export function formatBytes(bytes: number): string {
  const power = Math.min(Math.floor(Math.log10(Math.max(bytes, 1)) / 3), UNITS.length - 1);
  return `${(bytes / 1000 ** power).toLocaleString("en", { maximumSignificantDigits: 3 })} ${UNITS[power]}`;
}
