import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PlatformClipboard } from "../platform/images.ts";
import type { KeyInput } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { isAllowedDesktopAppUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

/**
 * Lets Ctrl+V, on Windows Alt+V, paste an image from the clipboard into the focused terminal. Without an image, the
 * terminal handles these keys itself.
 */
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
      // The clipboard is read asynchronously, but `preventDefault` must be called at once. So this checks beforehand:
      // when the modifier goes down, and at every key pressed with it, which may copy something.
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
