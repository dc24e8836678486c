import type { PasskeyOperation } from "./build-approval-document.ts";

/** A script with which the approval page performs the ceremony when the person agrees. It resolves to the outcome. */
export function buildWebAuthnScript(operation: PasskeyOperation, optionsJson: string): string {
  return `(${runCeremony})(${JSON.stringify(operation)}, ${JSON.stringify(optionsJson)})`;
}

type Outcome =
  | { status: "ok"; credentialJson: string }
  | { status: "failed"; reason: "cancelled" | "failed" | "unsupported"; message?: string };

/** Runs in the page, and can't use anything else in this file. */
function runCeremony(operation: PasskeyOperation, optionsJson: string): Promise<Outcome> {
  const approve = document.getElementById("passkey-approve") as HTMLButtonElement;
  const cancel = document.getElementById("passkey-cancel") as HTMLButtonElement;

  void globalThis.PublicKeyCredential?.isUserVerifyingPlatformAuthenticatorAvailable().then((hasOwn) => {
    // Neither Linux nor Electron on macOS lets a page use the computer's own passkeys.
    if (!hasOwn) document.getElementById("passkey-ways")!.textContent = "Continue with a security key for:";
  });
  return new Promise((resolve) => {
    cancel.addEventListener("click", ({ isTrusted }) => {
      if (isTrusted) resolve({ status: "failed", reason: "cancelled" });
    });
    approve.addEventListener("click", ({ isTrusted }) => {
      if (!isTrusted || !navigator.userActivation.isActive) return;
      approve.disabled = cancel.disabled = true;
      document.getElementById("passkey-status")!.textContent = "Waiting for confirmation...";
      void perform().then(resolve);
    });
  });

  async function perform(): Promise<Outcome> {
    const parser = operation === "create" ? "parseCreationOptionsFromJSON" : "parseRequestOptionsFromJSON";
    if (typeof globalThis.PublicKeyCredential?.[parser] !== "function") {
      return { status: "failed", reason: "unsupported" };
    }
    try {
      const publicKey = PublicKeyCredential[parser](JSON.parse(optionsJson));
      refuseForeign("rp" in publicKey ? publicKey.rp.id : publicKey.rpId);
      const credential = await navigator.credentials[operation]({ publicKey } as CredentialCreationOptions);
      if (!credential) return { status: "failed", reason: "cancelled" };
      return { status: "ok", credentialJson: JSON.stringify(credential) };
    } catch (error) {
      const { message, name } = error as Error;
      return { status: "failed", reason: name === "NotAllowedError" ? "cancelled" : "failed", message };
    }
  }

  /**
   * Rejects requests for another site's passkeys. Chromium would ask that site whether it shares them, bypassing the
   * page's session and reaching the real site.
   */
  function refuseForeign(site: string | undefined): void {
    if (site === undefined) return;
    if (!`.${location.hostname}`.endsWith(`.${site}`)) throw new Error(`${site} is another site.`);
    // Changes nothing, but throws for names that belong to no single site, such as co.uk.
    document.domain = site;
  }
}
