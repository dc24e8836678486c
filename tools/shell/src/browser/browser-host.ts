import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { PlatformImage } from "../../../../apps/desktop/src/platform/images.ts";
import type { Protocol } from "./chromium/protocol.ts";

/** The parts of the shell that the browser uses. */
export interface BrowserHost {
  /** Raises an event of `app`, with the arguments that its listeners get. */
  emitApp(event: AppEventOfBrowser, ...args: unknown[]): void;
  createImage(png: Buffer): PlatformImage;
  /** The display that holds most of these bounds, for new and maximised windows. */
  displayAt(bounds: Rectangle): { bounds: Rectangle; workArea: Rectangle };
  /** Called when a page of the person's own browser follows a link that no browser can open. */
  onForeignLink(url: string): void;
  /** Called with keys that neither the client nor its page has handled, such as "Control+P". */
  takeKeys(keys: string): void;
  /** The clipboard that pages and the main process share. */
  clipboard: { read(): ClipboardContent; write(content: ClipboardContent): void };
  /** The passkeys with which this computer signs in at sites. */
  passkeys: {
    all(): Protocol.WebAuthn.Credential[];
    /** Stores a new passkey, or one whose counter of uses has changed. */
    keep(passkey: Protocol.WebAuthn.Credential): void;
    forget(credentialId: string): void;
  };
  /** The zoom of the default session's pages, by their hosts. */
  zoomFactors: { read(): Record<string, number>; write(factors: Record<string, number>): void };
  /** Called when Chromium has ended by itself, and every page with it. */
  browserLost(cause: string): void;
}

/** "window-all-closed" comes whenever the last window closes; the app's life cycle holds it back while it quits. */
export type AppEventOfBrowser =
  "browser-window-focus" | "session-created" | "web-contents-created" | "window-all-closed";

export interface ClipboardContent {
  text?: string;
  png?: Buffer;
  /** Paths of files and folders, as a file manager copies them. */
  files?: string[];
}

export type EditCommand = "copy" | "cut" | "delete" | "paste" | "pasteAndMatchStyle" | "redo" | "selectAll" | "undo";
