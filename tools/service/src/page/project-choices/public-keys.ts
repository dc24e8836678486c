/*
 * Draws a section for each distinct public key, with a button that copies it and, where a host
 * needs it, a line about registering the key there. Confirming a registration only calls
 * `onRegistered`; the new status shows when the caller draws again with new keys.
 */
import type { GitSigningPublicKey } from "@orvane/init-prep/git-access/signing-public-keys";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";

/** The keys with which machines sign, for the person to register with their Git hosts. */
export function publicKeys(
  keys: readonly GitSigningPublicKey[],
  isBusy: boolean,
  onRegistered: (key: GitSigningPublicKey & { host: string }) => unknown,
): Child {
  // The same key can be listed once per host: two entries with equal text and different hosts give
  // one section with two lines.
  const blocks = Map.groupBy(keys, ({ publicKey }) => publicKey);
  return [...blocks].map(([publicKey, hosts]) =>
    el(
      "section",
      { class: "public-key", "data-key": hosts[0]!.fingerprint },
      el(
        "header",
        { class: "list-title" },
        el("h3", {}, "Public key"),
        el("button", { class: "plain", onclick: copy }, "Copy"),
      ),
      el("pre", { tabindex: 0 }, publicKey),
      hosts.map(registration),
    ),
  );

  function registration(key: GitSigningPublicKey): Child {
    const { host, registrationStatus } = key;
    if (host === null || registrationStatus === "not_required") return false;
    if (registrationStatus === "confirmed") return el("p", {}, "Registered with ", showName(host), ".");
    return el(
      "p",
      { class: "next-step" },
      el("span", {}, "Add it to your signing keys on ", showName(host), ", which then shows the commits as verified."),
      el("button", { disabled: isBusy, onclick: () => onRegistered({ ...key, host }) }, "I've added it"),
    );
  }
}

async function copy(event: MouseEvent): Promise<void> {
  // Read before the first wait, as the browser clears `currentTarget` once the event has been
  // handled.
  const button = event.currentTarget as HTMLButtonElement;
  const block = button.closest("section")!.querySelector("pre")!;
  try {
    await navigator.clipboard.writeText(block.textContent);
    button.textContent = "Copied";
  } catch {
    // Without clipboard access, the key is selected, ready to be copied by hand.
    getSelection()!.selectAllChildren(block);
  }
}
