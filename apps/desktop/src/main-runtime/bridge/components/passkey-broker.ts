/*
 * Takes a passkey target, or null for none, and throws without a component.
 */
import type { DesktopPasskeyTarget } from "../contract/passkey.ts";
import { missing } from "./operation.ts";

export const passkeyBroker = {
  setTarget: missing<(target: DesktopPasskeyTarget | null) => void>("Desktop passkey forwarding unavailable."),
};
