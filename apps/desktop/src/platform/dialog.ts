/*
 * Types for Electron's native message and file dialogs. Both asking methods can be called with or
 * without a parent window; with one, the dialog is attached to it.
 */
import type { PlatformBaseWindow } from "./windows.ts";

export interface MessageBoxOptions {
  message: string;
  buttons?: string[];
  /**
   * An index into `buttons`, and the response when the dialog is dismissed without a click. With
   * `["Delete", "Cancel"]` it would be 1.
   */
  cancelId?: number;
  checkboxLabel?: string;
  defaultId?: number;
  detail?: string;
  noLink?: boolean;
  title?: string;
  type?: "error" | "info" | "none" | "question" | "warning";
}

export interface OpenDialogOptions {
  buttonLabel?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
  message?: string;
  properties?: (
    | "createDirectory"
    | "multiSelections"
    | "openDirectory"
    | "openFile"
    | "showHiddenFiles"
    | "treatPackageAsDirectory"
  )[];
  title?: string;
}

export interface PlatformDialog {
  showErrorBox(title: string, content: string): void;
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number; checkboxChecked: boolean }>;
  showMessageBox(
    parent: PlatformBaseWindow,
    options: MessageBoxOptions,
  ): Promise<{ response: number; checkboxChecked: boolean }>;
  /**
   * Cancelling doesn't reject: it resolves with `canceled` set, so check that before reading
   * `filePaths`.
   */
  showOpenDialog(options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>;
  showOpenDialog(
    parent: PlatformBaseWindow,
    options: OpenDialogOptions,
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
}
