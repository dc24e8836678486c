import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PlatformClipboard } from "../platform/images.ts";
import type { KeyInput } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { isAllowedDesktopAppUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

/** Pastes an image from the clipboard into a focused terminal with the keys that a terminal else takes for itself. */
export function installTerminalImagePasteShortcut({
  clipboard,
  platform = process.platform,
  runtimeProfile,
  window,
}: {
  clipboard: Pick<PlatformClipboard, "has">;
  platform?: NodeJS.Platform;
  runtimeProfile: DesktopRuntimeProfile;
  window: PlatformWindow;
}): void {
  const page = window.webContents;
  const isAppUrl = (url: string) => isAllowedDesktopAppUrl(url, { runtimeProfile });
  let isTerminalFocused = false;
  let holdsImage = false;

  page.ipc.on("desktop-shell:terminal-image-paste-focus", ({ senderFrame }, isFocused) => {
    if (senderFrame?.parent !== null || !isAppUrl(senderFrame.url)) return;
    isTerminalFocused = isFocused === true;
    if (isTerminalFocused) lookAtClipboard();
  });
  page.on("did-start-navigation", loseFocus);
  window.on("blur", loseFocus);

  page.on("before-input-event", (event, input) => {
    if (!isTerminalFocused || !isChordModifierHeld(input, platform)) return;
    const isPaste = input.type === "keyDown" && !input.isAutoRepeat && input.key.toLowerCase() === "v";
    if (isPaste && holdsImage && isAppUrl(page.getURL())) {
      event.preventDefault();
      page.paste();
    } else {
      // The clipboard answers later, but a key has to be taken or left at once. So look when the modifier goes down, and
      // after every key that may have copied something while it is held.
      lookAtClipboard();
    }
  });

  function loseFocus(): void {
    isTerminalFocused = false;
  }

  function lookAtClipboard(): void {
    clipboard.has("image/png").then(
      (hasImage) => {
        holdsImage = hasImage;
      },
      (error: unknown) => {
        holdsImage = false;
        console.warn(LOG_TAG, "looking for an image on the clipboard failed", { error: errorMessage(error) });
      },
    );
  }
}

/** Alt on Windows, where Control+V is a terminal's text paste; Control elsewhere. */
function isChordModifierHeld({ alt, control, meta, shift }: KeyInput, platform: NodeJS.Platform): boolean {
  if (meta || shift) return false;
  return platform === "win32" ? alt && !control : control && !alt;
}
