/*
 * Shows a native menu for the terminal at the point the page names and answers with the user's
 * choice. A request must pass the sender check and then normalization before a template is built
 * from it. Clicking an item starts its action and stores the resulting promise in a variable
 * shared with the handler. The handler waits for the menu to close and returns that promise, so a
 * failed clipboard access reaches the caller as a rejection.
 */
import { exactText, finiteNumber, record } from "../bridge/checks.ts";
import type { TerminalContextMenuChoice, TerminalContextMenuRequest } from "../bridge/contract/shell.ts";
import type { PlatformClipboard } from "../platform/images.ts";
import type { MenuItemTemplate, PlatformMenuClass } from "../platform/menus.ts";
import type { IpcInvokeEvent } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";

const MAX_SELECTION_LENGTH = 16 * 1024 * 1024;
/**
 * Applies to the PNG itself, before base64 makes it a third longer: 20,971,520 bytes become almost
 * 28 million characters in the reply.
 */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
const MAX_COORDINATE = 1_000_000;

export interface TerminalContextMenuDeps {
  clipboard: Pick<PlatformClipboard, "read" | "readText" | "writeText">;
  getMainWindow(): PlatformWindow | null;
  /** Whether the request comes from the web application itself, in the main window's main frame. */
  isWebApplication(event: IpcInvokeEvent): boolean;
  Menu: Pick<PlatformMenuClass, "buildFromTemplate">;
}

/** The terminal's own menu. The page learns what was chosen; the clipboard is read only when the user chooses Paste. */
export function createTerminalContextMenu({
  clipboard,
  getMainWindow,
  isWebApplication,
  Menu,
}: TerminalContextMenuDeps): (event: IpcInvokeEvent, request: unknown) => Promise<TerminalContextMenuChoice> {
  return async (event, rawRequest) => {
    const window = getMainWindow();
    // Runs before the payload is looked at, so a foreign frame gets the same error whatever it
    // sends.
    if (!window || !isWebApplication(event)) throw new Error("Desktop terminal context menu request denied.");
    const request = normalizeDesktopTerminalContextMenuRequest(rawRequest);

    // Stays the answer when the menu closes without a click.
    let choice: Promise<TerminalContextMenuChoice> = Promise.resolve({ action: "dismissed" });
    const item = (
      label: string,
      enabled: boolean,
      act: () => Promise<TerminalContextMenuChoice>,
    ): MenuItemTemplate => ({
      label,
      enabled,
      click() {
        // A disabled item ignores the mouse, but its `click` can still be called in other ways.
        if (!enabled) return;
        choice = act();
        // Prevents an unhandled rejection: the failure is reported once the menu has closed.
        choice.catch(() => {});
      },
    });
    const { selection, pasteUnavailableReason } = request;
    const template: MenuItemTemplate[] = [
      item("Copy", selection !== "", async () => {
        await clipboard.writeText(selection);
        return { action: "copy" };
      }),
      {
        ...item("Paste", pasteUnavailableReason === null, () => paste(request)),
        ...(pasteUnavailableReason !== null && { sublabel: pasteUnavailableReason, toolTip: pasteUnavailableReason }),
      },
      { type: "separator" },
      item("Select All", true, async () => ({ action: "select_all" })),
      item("Clear", true, async () => ({ action: "clear" })),
    ];

    // The page sends CSS pixels, which grow with its zoom.
    const { zoomFactor } = window.webContents;
    // `popup` does not wait for the user. Without this promise the handler would return
    // "dismissed" before anything could be chosen.
    const closed = Promise.withResolvers<void>();
    // With a zoom factor of 1.5, a request at (101, 40) opens the menu at (152, 60), since 151.5
    // rounds up.
    Menu.buildFromTemplate(template).popup({
      callback: closed.resolve,
      ...(event.senderFrame && { frame: event.senderFrame }),
      window,
      x: Math.round(request.x * zoomFactor),
      y: Math.round(request.y * zoomFactor),
    });
    await closed.promise;
    return choice;
  };

  async function paste({ supportsImagePaste }: TerminalContextMenuRequest): Promise<TerminalContextMenuChoice> {
    // An image wins over text. When the page does not support images, the short circuit skips
    // `clipboard.read` and goes straight to the text.
    const image = supportsImagePaste && (await readPng());
    if (!image) return { action: "paste", text: await clipboard.readText() };
    if (image.size > MAX_IMAGE_BYTES) throw new Error("Choose an image smaller than 20 MiB.");
    return { action: "paste_image", base64: Buffer.from(await image.arrayBuffer()).toString("base64") };
  }

  async function readPng(): Promise<Blob | null> {
    const item = (await clipboard.read()).find(({ types }) => types.includes("image/png"));
    const data = await item?.getType("image/png");
    // A null result is no failure: the caller then pastes text instead.
    return data instanceof Blob ? data : null;
  }
}

/**
 * Builds a new object from the known fields, so extra ones sent by the page are dropped. The first
 * invalid field throws.
 */
export function normalizeDesktopTerminalContextMenuRequest(value: unknown): TerminalContextMenuRequest {
  const request = record(value, "Invalid desktop terminal context menu request.");
  const selection = exactText(
    request.selection,
    [0, MAX_SELECTION_LENGTH],
    "Invalid desktop terminal context menu selection.",
  );
  // Only an explicit null enables Paste; a missing field goes through the text check like any
  // other value.
  const pasteUnavailableReason =
    request.pasteUnavailableReason === null
      ? null
      : exactText(
          request.pasteUnavailableReason,
          [1, 512],
          "Invalid desktop terminal context menu paste availability.",
        );
  return {
    selection,
    pasteUnavailableReason,
    x: readCoordinate(request.x),
    y: readCoordinate(request.y),
    ...(request.supportsImagePaste === true && { supportsImagePaste: true }),
  };
}

function readCoordinate(value: unknown): number {
  const message = "Invalid desktop terminal context menu coordinate.";
  const coordinate = finiteNumber(value, message);
  // Compares the value before rounding, so -0.4 is refused although it would round to zero.
  if (coordinate < 0 || coordinate > MAX_COORDINATE) throw new Error(message);
  return Math.round(coordinate);
}
