/*
 * Holds the pins in memory, shows them through the signed-in account, and writes them out on
 * request. The store is read once, when the factory runs. After that, `put` and `remove` change
 * only the array in memory, so a change lasts beyond this process only if `save` follows. Lookups
 * and routes both go through `list`, which hides the pins of other accounts and is empty while
 * nobody is signed in.
 */
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { getLocalPreviewPinKey } from "./local-preview-context.ts";

type Machine = Pick<LocalPreviewPin, "executionInstanceId" | "projectFingerprint">;

export interface LocalPreviewPinStore {
  getPersistedPins(): LocalPreviewPin[];
  savePersistedPins(pins: LocalPreviewPin[]): Promise<void>;
}

/** The machines that have stable addresses, and on which ports. Pins of other accounts are kept, but ignored. */
export function createLocalPreviewPins({ getPersistedPins, savePersistedPins }: LocalPreviewPinStore) {
  let pins = getPersistedPins();
  let viewerUserId: string | null = null;
  return {
    /** Null while nobody is signed in. */
    setViewer(userId: string | null): void {
      viewerUserId = userId;
    },
    find,
    list,
    put(pin: LocalPreviewPin): void {
      // This lookup sees only the viewer's pins, and the filter below compares by reference, so
      // another account's pin for the same machine survives.
      const replaced = find(pin);
      pins = [...pins.filter((each) => each !== replaced), { ...pin, userId: viewerUserId ?? undefined }];
    },
    /** Removes the matching pins, whatever their account. False when none matched. */
    remove(isGone: (pin: LocalPreviewPin) => boolean): boolean {
      const left = pins.filter((pin) => !isGone(pin));
      const hasRemoved = left.length < pins.length;
      pins = left;
      return hasRemoved;
    },

    async save(): Promise<void> {
      const sorted = pins.toSorted((left, right) =>
        getLocalPreviewPinKey(left).localeCompare(getLocalPreviewPinKey(right)),
      );
      await savePersistedPins(structuredClone(sorted));
    },

    /** The machine behind each hostname label, for each port. */
    listRoutes(): Map<number, Map<string, LocalPreviewPin>> {
      const routes = new Map<number, Map<string, LocalPreviewPin>>();
      for (const pin of list()) {
        const label = deriveLocalPreviewHostnameLabel(pin.executionInstanceId);
        // Two machines pinned on port 3000 share one inner map with two labels, so neither
        // replaces the other.
        for (const port of pin.ports) routes.set(port, (routes.get(port) ?? new Map()).set(label, pin));
      }
      return routes;
    },
  };

  function list(): LocalPreviewPin[] {
    // A pin without a `userId` takes the current viewer as its default, so it shows for whoever is
    // signed in.
    return viewerUserId ? pins.filter(({ userId = viewerUserId }) => userId === viewerUserId) : [];
  }

  function find(machine: Machine | null): LocalPreviewPin | undefined {
    const key = machine && getLocalPreviewPinKey(machine);
    return list().find((pin) => getLocalPreviewPinKey(pin) === key);
  }
}
