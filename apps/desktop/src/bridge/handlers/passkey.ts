/*
 * Passes a page's passkey target to the broker and takes it back when that page navigates its main
 * frame, is destroyed or withdraws it. One owner is remembered at a time, with a release function
 * that removes its listeners and clears the broker. A target from another page releases the
 * previous owner first.
 */
import type { DesktopPasskeyTarget } from "../../passkeys/desktop-passkey-target.ts";
import type { NavigationStart, PlatformWebContents } from "../../platform/web-contents.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { oneOf, record, text } from "../checks.ts";
import { passkeyChannels } from "../contract/passkey.ts";

/** Binds the target to the page that names it: what the page shows next must not inherit it. */
export function servePasskey({ components: { passkeyBroker }, serve }: BridgeContext): void {
  let owner: { page: PlatformWebContents; release(): void } | null = null;

  serve(
    passkeyChannels,
    {
      setTarget: (value, { sender }) => {
        const target = normalizeDesktopPasskeyTarget(value);
        const isOwner = owner?.page === sender;
        // Has to come before the broker gets the new target, because releasing sets it to null and
        // would wipe that out.
        if (target ? !isOwner : isOwner) owner?.release();
        passkeyBroker.setTarget(target);
        // Comes after the broker accepted the target, so a throw there leaves no listeners. An
        // owner that sets a target again is already bound.
        if (target && !isOwner) bind(sender);
        return true;
      },
    },
    { refusal: "Desktop passkey target request denied." },
  );

  function bind(page: PlatformWebContents): void {
    const release = () => {
      owner = null;
      page.removeListener("destroyed", release);
      page.removeListener("did-start-navigation", onNavigation);
      passkeyBroker.setTarget(null);
    };
    const onNavigation = ({ isMainFrame }: NavigationStart) => {
      if (isMainFrame) release();
    };
    page.on("destroyed", release);
    page.on("did-start-navigation", onNavigation);
    owner = { page, release };
  }
}

/**
 * Null means withdrawal; undefined is refused. The field names must match exactly, so an
 * additional one such as origin is refused rather than ignored.
 */
export function normalizeDesktopPasskeyTarget(value: unknown): DesktopPasskeyTarget | null {
  if (value === null) return null;
  const target = record(value, "Invalid desktop passkey target.");
  if (Object.keys(target).sort().join() !== "grantScope,instanceId,provider,providerInstanceId") {
    throw new Error("Invalid desktop passkey target fields.");
  }
  const invalid = "Invalid desktop passkey target identity.";
  return {
    grantScope: oneOf(target.grantScope, ["viewer", "team_template_checkout"], invalid),
    instanceId: text(target.instanceId, invalid),
    provider: oneOf(target.provider, ["e2b"], invalid),
    providerInstanceId: text(target.providerInstanceId, invalid),
  };
}
