import { compareTexts } from "@orvane/forgebay-core/compare-texts";
export interface InventoryLeaf {
  kind: InventoryLeafKind;
  label: string;
  /** The path, or the label if there is no path; null if there is neither. */
  path: string | null;
  /** A whole number, at least 1. */
  sizeBytes: number;
}

export type InventoryLeafKind =
  "file" | "metadata" | "patch" | "git_bundle" | "database_dump" | "setup_artifact" | "agent_thread";

export interface InventoryLeafInput {
  kind: InventoryLeafKind;
  label?: string | null;
  path: string | null;
  sizeBytes: number;
}

/** Describes one thing in the bundle. Returns null if it takes no space. */
export function createInventoryLeaf({ kind, label = null, path, sizeBytes }: InventoryLeafInput): InventoryLeaf | null {
  const size = Number.isFinite(sizeBytes) ? Math.trunc(sizeBytes) : 0;
  if (size <= 0) return null;
  const displayPath = normalizeInventoryDisplayPath(path || label || "");
  return {
    kind,
    label: label?.trim() || inventoryLabelForPath(displayPath),
    path: displayPath || null,
    sizeBytes: size,
  };
}

export function normalizeInventoryDisplayPath(path: string): string {
  const text = path.trim().replaceAll("\\", "/");
  return text.match(/[^/](?:.*[^/])?/s)?.[0] ?? "";
}

export function inventoryLabelForPath(path: string): string {
  return normalizeInventoryDisplayPath(path).split("/").at(-1) || "item";
}

/** The biggest first, then by label. */
export function compareInventoryItems(a: RankedItem, b: RankedItem): number {
  return b.sizeBytes - a.sizeBytes || compareTexts(a.label, b.label);
}

interface RankedItem {
  label: string;
  sizeBytes: number;
}
