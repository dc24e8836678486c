import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { getLocalPreviewPinKey } from "./local-preview-context.ts";

type Machine = Pick<LocalPreviewPin, "executionInstanceId" | "projectFingerprint">;

export interface LocalPreviewPinStore {
  getPersistedPins(): LocalPreviewPin[];
  savePersistedPins(pins: LocalPreviewPin[]): Promise<void>;
}

/** The machines that have stable addresses, and on which ports. */
export function createLocalPreviewPins({ getPersistedPins, savePersistedPins }: LocalPreviewPinStore) {
  const pins = new Map(getPersistedPins().map((pin) => [getLocalPreviewPinKey(pin), pin]));
  return {
    find: (machine: Machine | null): LocalPreviewPin | undefined =>
      machine ? pins.get(getLocalPreviewPinKey(machine)) : undefined,
    list: (): LocalPreviewPin[] => [...pins.values()],
    put: (pin: LocalPreviewPin): void => void pins.set(getLocalPreviewPinKey(pin), pin),
    remove: (machine: Machine): void => void pins.delete(getLocalPreviewPinKey(machine)),

    async save(): Promise<void> {
      const sorted = [...pins].sort(([left], [right]) => left.localeCompare(right));
      await savePersistedPins(structuredClone(sorted.map(([, pin]) => pin)));
    },

    /** Where each hostname label leads, by port. */
    listRoutes(): Map<number, Map<string, LocalPreviewPin>> {
      const routes = new Map<number, Map<string, LocalPreviewPin>>();
      for (const pin of pins.values()) {
        const label = deriveLocalPreviewHostnameLabel(pin.executionInstanceId);
        for (const port of pin.ports) routes.set(port, (routes.get(port) ?? new Map()).set(label, pin));
      }
      return routes;
    },
  };
}
