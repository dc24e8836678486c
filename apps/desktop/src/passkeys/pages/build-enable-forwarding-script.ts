/** A script that resolves to the consent page's answer: true when the person agrees. */
export function buildEnableForwardingScript(): string {
  return `(${awaitConsent})()`;
}

/** Runs in the page, and can't use anything else in this file. */
function awaitConsent(): Promise<boolean> {
  return new Promise((resolve) => {
    document.getElementById("passkey-enable-cancel")!.addEventListener("click", ({ isTrusted }) => {
      if (isTrusted) resolve(false);
    });
    document.getElementById("passkey-enable-approve")!.addEventListener("click", ({ isTrusted }) => {
      if (isTrusted && navigator.userActivation.isActive) resolve(true);
    });
  });
}
