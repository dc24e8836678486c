import { escapeHtml } from "../../foundation/escape-html.ts";
import { buildPage } from "./build-page.ts";

/** Whether the site wants to make a passkey or to use one. */
export type PasskeyOperation = "create" | "get";

/** The page that asks the person to allow a site's passkey request. `buildWebAuthnScript` handles the answer. */
export function buildApprovalDocument({ operation, origin }: { operation: PasskeyOperation; origin: string }): string {
  const action = operation === "create" ? "Create passkey" : "Use passkey";
  return buildPage({
    title: "Remote browser passkey",
    content: `<h1>${action}</h1>
<p id="passkey-ways">Continue with Touch ID, Windows Hello, or a security key for:</p>
<div class="origin" role="group" aria-label="Requesting site">${escapeHtml(origin)}</div>
<footer>
<p id="passkey-status" role="status"></p>
<button type="button" id="passkey-cancel">Cancel</button>
<button type="button" id="passkey-approve" class="filled">${action}</button>
</footer>`,
  });
}
