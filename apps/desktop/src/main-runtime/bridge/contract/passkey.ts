import { request } from "./channel.ts";

/** `desktopPasskey`: names the machine whose prompts are answered here, and can say no more than that. */
export const passkeyChannels = {
  setTarget: request<(target: DesktopPasskeyTarget | null) => true>("desktop-passkey:set-target", 1),
};

export interface DesktopPasskeyTarget {
  grantScope: "team_template_checkout" | "viewer";
  instanceId: string;
  provider: "e2b";
  providerInstanceId: string;
}
