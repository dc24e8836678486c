/*
 * Passes requests from pages to the embedded IDE, which the client may lack. The channels are
 * served in either case: without the component, showing an IDE throws, while the other calls
 * return an empty answer. With it, targets, bounds and occlusions are first rebuilt from checked
 * fields, so the component gets trimmed text and whole pixels.
 */
import type { BridgeContext } from "../bridge-context.ts";
import { record, text } from "../checks.ts";
import {
  type DesktopEmbeddedIdeBounds,
  type DesktopEmbeddedIdeOcclusion,
  type DesktopEmbeddedIdeTarget,
  embeddedIdeAvailability,
  embeddedIdeChannels,
} from "../contract/embedded-ide.ts";

export function serveEmbeddedIde({ components: { embeddedIde }, senders, serve }: BridgeContext): void {
  serve(embeddedIdeAvailability, {
    // The comparison turns the undefined of a missing component into false.
    isAvailable: (event) => senders.isWebApplication(event) && embeddedIde?.isAvailable() === true,
  });

  serve(
    embeddedIdeChannels,
    {
      show: (value) => {
        if (!embeddedIde) throw new Error("Embedded IDE is unavailable.");
        const request = record(value, "Invalid embedded IDE request.");
        return embeddedIde.show({
          target: normalizeDesktopEmbeddedIdeTarget(request.target),
          bounds: normalizeDesktopEmbeddedIdeBounds(request.bounds),
        });
      },
      // Without a component, the optional call also skips its argument, so wrong bounds throw only
      // if there is an IDE to receive them.
      setBounds: (bounds) => embeddedIde?.setBounds(normalizeDesktopEmbeddedIdeBounds(bounds)),
      setOcclusion: (occlusion) => embeddedIde?.setOcclusion(normalizeDesktopEmbeddedIdeOcclusion(occlusion)),
      focus: () => embeddedIde?.focus() === true,
      reload: () => embeddedIde?.reload() === true,
      // Gives null rather than undefined when there is no component or it returns nothing.
      park: () => embeddedIde?.park() ?? null,
      dispose: () => embeddedIde?.dispose() ?? null,
    },
    { refusal: "Unauthorized embedded IDE request." },
  );
}

export function normalizeDesktopEmbeddedIdeTarget(value: unknown): DesktopEmbeddedIdeTarget {
  const target = record(value, "Invalid embedded IDE target.");
  // Comes before the other fields, so a target with a wrong provider and a blank alias gets this
  // message. It also narrows the provider's type for the result below.
  if (target.computeProvider !== "e2b") throw new Error("Embedded IDE supports only E2B forgebays.");
  return {
    alias: text(target.alias, "Invalid embedded IDE alias.", 256),
    computeProvider: target.computeProvider,
    executionInstanceId: text(target.executionInstanceId, "Invalid embedded IDE execution instance.", 512),
  };
}

export function normalizeDesktopEmbeddedIdeBounds(value: unknown): DesktopEmbeddedIdeBounds {
  const invalid = "Invalid embedded IDE bounds.";
  const bounds = record(value, invalid);
  const coordinate = (name: keyof DesktopEmbeddedIdeBounds) => {
    const pixels = bounds[name];
    // Written as a negated range because NaN fails both comparisons and so is refused too. The
    // range applies before rounding: -0.4 and 100,000.2 throw, although they would round to
    // allowed values.
    if (typeof pixels !== "number" || !(pixels >= 0 && pixels <= 100_000)) throw new Error(invalid);
    // Halves round up, so 10.5 gives 11, and a size below half a pixel becomes 0.
    return Math.round(pixels);
  };
  return { x: coordinate("x"), y: coordinate("y"), width: coordinate("width"), height: coordinate("height") };
}

export function normalizeDesktopEmbeddedIdeOcclusion(value: unknown): DesktopEmbeddedIdeOcclusion {
  const { id, occluded } = record(value, "Invalid embedded IDE occlusion.");
  // Takes real booleans only: 1 or "true" throws instead of counting as occluded.
  if (typeof occluded !== "boolean") throw new Error("Invalid embedded IDE occlusion.");
  return { id: text(id, "Invalid embedded IDE occlusion id.", 128), occluded };
}
