import type { BrowserHost } from "../browser-host.ts";
import type { PageChannel } from "../chromium/page-channel.ts";

/**
 * Lets a page use the person's security key: Electron lends the computer's own passkeys neither on Linux nor to a program
 * that isn't signed. Chromium's stand-in for the key belongs to one page and ends with it, and agrees to everything.
 */
export async function lendPasskeys(channel: PageChannel, passkeys: BrowserHost["passkeys"]): Promise<void> {
  for (const event of ["WebAuthn.credentialAdded", "WebAuthn.credentialAsserted"] as const) {
    channel.on(event, ({ credential }) => passkeys.keep(credential));
  }
  // One for the same account of the same site has taken its place.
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
