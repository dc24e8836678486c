import { homedir } from "node:os";
import { dirname } from "node:path";
import type { OpenDialogOptions, PlatformDialog } from "../platform/dialog.ts";
import type { PlatformBaseWindow } from "../platform/windows.ts";

/** Has the person choose files or folders. Without a window, the dialog belongs to none; cancelled, it gives nothing. */
export type PickFiles = (parent: PlatformBaseWindow | null, options: OpenDialogOptions) => Promise<string[]>;

/** Starts each dialog where the last one ended: left to itself, it would start in "Downloads" every time. */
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
