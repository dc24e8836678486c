import type { DesktopPasskeyTarget } from "../../passkeys/desktop-passkey-target.ts";
import { missing } from "./operation.ts";

export const passkeyBroker = {
  setTarget: missing<(target: DesktopPasskeyTarget | null) => void>("Desktop passkey forwarding unavailable."),
};
