/** The result of inspecting the path that an agent wants a copy of. */
export type ComputerAccessCopyInspection = CopyableItem | { status: "blocked_path" | "not_found" | "too_large" };

export interface CopyableItem {
  status: "ok";
  itemKind: "file" | "folder";
  /** With all symlinks resolved. */
  realPath: string;
  /** The last part of the real path. */
  name: string;
  sizeBytes: number;
  fileCount: number;
  /** Files that a cloud drive has not downloaded. */
  cloudOnlyCount: number;
  /** Whether keys or passwords may be in it. */
  sensitive: boolean;
}
