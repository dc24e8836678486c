export interface PasskeyAccount {
  credentialId: string;
  displayName?: string;
  name?: string;
}

/** Has the approval page ask whose passkey the person means; its value is that passkey's id. */
export function buildChooseAccountScript(accounts: readonly PasskeyAccount[]): string {
  return `(${chooseAccount})(${JSON.stringify(accounts)})`;
}

/** Runs in the page, where nothing else of this file is there. Its button to cancel still ends the ceremony. */
function chooseAccount(accounts: PasskeyAccount[]): Promise<string> {
  document.getElementById("passkey-approve")!.hidden = true;
  (document.getElementById("passkey-cancel") as HTMLButtonElement).disabled = false;
  document.getElementById("passkey-status")!.textContent = "Choose an account";
  return new Promise((resolve) => {
    const buttons = accounts.map(({ credentialId, displayName, name }) => {
      const button = document.createElement("button");
      button.type = "button";
      // The name tells apart what people call the same.
      button.textContent = name || displayName || "Without a name";
      button.addEventListener("click", ({ isTrusted }) => {
        if (isTrusted) resolve(credentialId);
      });
      return button;
    });
    document.querySelector("footer")!.before(...buttons);
    buttons[0]?.focus();
  });
}
