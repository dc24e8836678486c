import type { DesktopPasskeyTarget } from "../../passkeys/desktop-passkey-target.ts";
import { request } from "./channel.ts";

/** `desktopPasskey`: all that pages can do is name the machine whose passkey prompts this computer answers. */
export const passkeyChannels = {
  setTarget: request<(target: DesktopPasskeyTarget | null) => true>("desktop-passkey:set-target", 1),
};
