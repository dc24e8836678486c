/*
 * Declares the operation that takes an invoke event and an untyped request, and promises the
 * choice made in a terminal's context menu.
 */
import type { IpcInvokeEvent } from "../../platform/web-contents.ts";
import type { TerminalContextMenuChoice } from "../contract/shell.ts";
import { missing } from "./operation.ts";

export const terminalContextMenu = {
  showDesktopTerminalContextMenu: missing<
    (event: IpcInvokeEvent, request: unknown) => Promise<TerminalContextMenuChoice>
  >("Desktop terminal context menu unavailable."),
};
