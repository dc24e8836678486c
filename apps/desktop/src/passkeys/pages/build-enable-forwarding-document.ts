/*
 * Builds the consent page from fixed text. Its two button ids are those that the script of
 * `buildEnableForwardingScript` looks up, so they have to change together.
 */
import { buildPage } from "./build-page.ts";

/** Asks whether the machines' sites may use this computer's passkeys at all. */
export function buildEnableForwardingDocument(): string {
  // Goes into the heading as HTML, without escaping.
  const title = "Enable remote browser passkeys?";
  return buildPage({
    title,
    content: `<h1>${title}</h1>
<p>A site in the Browser pane wants to use a passkey on this computer.</p>
<p class="warning">Only enable this if you trust this forgebay. A compromised forgebay can spoof the requesting site shown in passkey confirmation windows.</p>
<footer>
<button type="button" id="passkey-enable-cancel">Not now</button>
<button type="button" id="passkey-enable-approve" class="filled">Enable passkeys</button>
</footer>`,
  });
}
