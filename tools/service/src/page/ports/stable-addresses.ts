import type { LocalPreviewRouteStatus } from "../client.ts";
import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary, PageState } from "../state.ts";
import { checkbox } from "./checkbox.ts";

const REMARKS: { [Status in LocalPreviewRouteStatus]?: string } = {
  app_not_detected: "Nothing listens there now.",
  unavailable: "Not ready yet.",
};

/** Addresses on this computer that lead to one machine, whichever is selected. */
export function stableAddresses(machine: MachineSummary, { localPreview }: PageState, actions: Actions): Child {
  // Waits until the client has followed the selection: a guessed checkbox could make people undo their own choice.
  if (localPreview?.executionInstanceId !== machine.instanceId) return null;
  const { enabled, entries, wakeOnRequest } = localPreview;
  return [
    el("h3", {}, "Stable addresses"),
    checkbox(`Keep addresses for ${machine.alias}`, enabled, actions.keepAddresses),
    el(
      "p",
      { class: "quiet" },
      enabled
        ? "While this is on, these ports answer only at these addresses, not at plain localhost."
        : "Its web pages then open here whichever machine is selected.",
    ),
    enabled && entries.length === 0 && el("p", { class: "quiet" }, "They come with the first web page that it serves."),
    el(
      "ul",
      { class: "addresses" },
      entries.map(({ localUrl, message, remotePort, status }) =>
        el(
          "li",
          { "data-key": remotePort },
          el("a", { href: localUrl, target: "_blank" }, breakAtDots(localUrl.replace("http://", ""))),
          el("small", {}, message ?? REMARKS[status]),
        ),
      ),
    ),
    enabled && checkbox(`Opening one wakes ${machine.alias}`, wakeOnRequest, actions.wakeOnRequest),
  ];
}

/** An address that is too long for its line goes on after a dot, never within the port. */
function breakAtDots(address: string): Child {
  return address.split(/(?<=\.)/).flatMap((part) => [part, el("wbr")]);
}
