import { client, type DesktopEmbeddedIdeState } from "../client.ts";
import { el, show } from "../dom.ts";
import { defineForeignElement } from "../foreign-element.ts";
import { describeFailure } from "../format.ts";
import type { MachineSummary } from "../state.ts";

const FAILURES: { [Code in DesktopEmbeddedIdeState["errorCode"] & string]?: string } = {
  local_port_in_use: "Another Orvane on this computer has an editor open. Quit that one first.",
  remote_unavailable: "The machine’s editor doesn’t answer.",
  renderer_crashed: "The editor has crashed.",
};

let isOffered: boolean | undefined;

/** Asks the client only once: the call blocks the page. */
export function canShowIde(): boolean {
  isOffered ??= client.desktopRuntime?.getCapabilities().includes("embeddedIdeV1") ?? false;
  return isOffered;
}

export function reloadIde(): void {
  void client.desktopEmbeddedIde?.reload();
}

/** The place over which the client lays a machine's editor. */
export const ideFrame = defineForeignElement("ide-frame", (place, { alias, instanceId }: MachineSummary) => {
  const ide = client.desktopEmbeddedIde!;
  const target = { alias, computeProvider: "e2b", executionInstanceId: instanceId } as const;
  let isCovered = false;
  /** The page's history entry at which the editor was last ready. */
  let openedAt: string | undefined;
  let wantsKeys = true;
  const sizes = new ResizeObserver(() => void ide.setBounds(measure(place)));
  const covers = new MutationObserver(() => void makeWay());
  const stopListening = ide.subscribe(tell);
  sizes.observe(place);
  covers.observe(document.body, { attributes: true, attributeFilter: ["open"], childList: true, subtree: true });
  void open();
  return () => {
    sizes.disconnect();
    covers.disconnect();
    stopListening();
    void ide.park();
  };

  async function open(): Promise<void> {
    isCovered = false;
    openedAt = undefined;
    const showing = ide.show({ target, bounds: measure(place) });
    void makeWay();
    try {
      await showing;
      // The size may have changed while there was no editor to resize.
      await ide.setBounds(measure(place));
    } catch (error) {
      showFailure(describeFailure(error));
    }
  }

  function tell({ errorCode, phase, visible }: DesktopEmbeddedIdeState): void {
    const here = navigation.currentEntry?.id;
    if (phase === "ready" || phase === "occluded") openedAt = here;
    // The client also closes the editor when this page's address changes: then open it again.
    if (phase === "closed" && openedAt !== here) void open();
    else if (phase === "closed") showFailure("The editor was closed.");
    else if (phase === "error") showFailure((errorCode && FAILURES[errorCode]) ?? "The editor can’t be opened.");
    else show(place, phase.endsWith("connecting") && el("p", { role: "status" }, `Opening the editor on ${alias}…`));
    if (!visible || !wantsKeys) return;
    wantsKeys = false;
    void ide.focus();
  }

  function showFailure(text: string): void {
    show(place, el("p", { role: "alert" }, text), el("button", { onclick: open }, "Try again"));
  }

  /** Hides the editor while a dialog is open: the client draws it over the page, dialogs included. */
  async function makeWay(): Promise<void> {
    const occluded = document.querySelector("dialog[open]") !== null;
    if (occluded === isCovered) return;
    isCovered = occluded;
    await ide.setOcclusion({ id: "workbench", occluded });
  }
});

function measure(place: Element) {
  const { x, y, width, height } = place.getBoundingClientRect();
  return { x, y, width, height };
}
