export interface PasskeyAccount {
  credentialId: string;
  displayName?: string;
  name?: string;
}

/** A script with which the approval page asks for the account. It resolves to the id of that account's passkey. */
export function buildChooseAccountScript(accounts: readonly PasskeyAccount[]): string {
  return `(${chooseAccount})(${JSON.stringify(accounts)})`;
}

/** Runs in the page, and can't use anything else in this file. The button to cancel still ends the ceremony. */
function chooseAccount(accounts: PasskeyAccount[]): Promise<string> {
  document.getElementById("passkey-approve")!.hidden = true;
  (document.getElementById("passkey-cancel") as HTMLButtonElement).disabled = false;
  document.getElementById("passkey-status")!.textContent = "Choose an account";
  return new Promise((resolve) => {
    const buttons = accounts.map(({ credentialId, displayName, name }) => {
      const button = document.createElement("button");
      button.type = "button";
      // Prefers `name`, since several accounts can have the same display name.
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
