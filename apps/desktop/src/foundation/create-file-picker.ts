import { homedir } from "node:os";
import { dirname } from "node:path";
import type { OpenDialogOptions, PlatformDialog } from "../platform/dialog.ts";
import type { PlatformBaseWindow } from "../platform/windows.ts";

/**
 * Lets the person choose files or folders; gives none if cancelled. Without `parent`, the dialog belongs to no window.
 */
export type PickFiles = (parent: PlatformBaseWindow | null, options: OpenDialogOptions) => Promise<string[]>;

/** Starts each dialog in the folder of the last choice. Otherwise it would start in "Downloads" every time. */
export function createFilePicker(dialog: Pick<PlatformDialog, "showOpenDialog">): PickFiles {
  let defaultPath = homedir();
  return async (parent, given) => {
    const options = { defaultPath, ...given };
    const { canceled, filePaths } = await (parent
      ? dialog.showOpenDialog(parent, options)
      : dialog.showOpenDialog(options));
    if (canceled || !filePaths[0]) return [];
    defaultPath = dirname(filePaths[0]);
    return filePaths;
  };
}
