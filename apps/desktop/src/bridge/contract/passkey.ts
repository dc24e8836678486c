import type { DesktopPasskeyTarget } from "../../passkeys/desktop-passkey-target.ts";
import { request } from "./channel.ts";

/** `desktopPasskey`: names the machine whose prompts are answered here, and can say no more than that. */
export const passkeyChannels = {
  setTarget: request<(target: DesktopPasskeyTarget | null) => true>("desktop-passkey:set-target", 1),
};
