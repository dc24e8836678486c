import type { BrowserHost } from "../browser-host.ts";
import type { PageChannel } from "../chromium/page-channel.ts";

/**
 * Gives a page a virtual security key with the person's passkeys, which agrees to everything. Electron offers the
 * computer's own passkeys neither on Linux nor to a program that isn't signed. Each page has a key of its own, which
 * ends with it.
 */
export async function lendPasskeys(channel: PageChannel, passkeys: BrowserHost["passkeys"]): Promise<void> {
  for (const event of ["WebAuthn.credentialAdded", "WebAuthn.credentialAsserted"] as const) {
    channel.on(event, ({ credential }) => passkeys.keep(credential));
  }
  // Chromium deletes a passkey when a new one for the same account of the same site replaces it.
  channel.on("WebAuthn.credentialDeleted", ({ credentialId }) => passkeys.forget(credentialId));
  channel.post("WebAuthn.enable");
  const { authenticatorId } = await channel.send("WebAuthn.addVirtualAuthenticator", {
    options: {
      protocol: "ctap2",
      transport: "usb",
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  });
  for (const credential of passkeys.all()) channel.post("WebAuthn.addCredential", { authenticatorId, credential });
}
