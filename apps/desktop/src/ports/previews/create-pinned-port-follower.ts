import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { mergePorts } from "./list-eligible-ports.ts";

/** How long a port that has vanished keeps its address: its server may be restarting. */
const PIN_RELEASE_GRACE_MS = 2_000;

export interface PinnedPortFollowerDeps {
  findSelectedPin(): LocalPreviewPin | undefined;
  /** Null while it is unknown which ports the selected machine has. Its addresses stay then. */
  readReportedPorts(): number[] | null;
  changePorts(pin: LocalPreviewPin, ports: number[]): Promise<void>;
}

/** Gives the selected machine's new ports an address at once, and takes it from vanished ones when they stay away. */
export function createPinnedPortFollower({ changePorts, findSelectedPin, readReportedPorts }: PinnedPortFollowerDeps) {
  let pending: { pin: LocalPreviewPin; timer: NodeJS.Timeout } | null = null;

  return {
    /** True when ports were added. */
    async follow(): Promise<boolean> {
      const pin = findSelectedPin();
      const reported = readReportedPorts();
      if (!pin || !reported) {
        cancel();
        return false;
      }
      if (pin.ports.every((port) => reported.includes(port))) cancel();
      else arm(pin);
      const ports = mergePorts(pin.ports, reported);
      if (ports.length === pin.ports.length) return false;
      await changePorts(pin, ports);
      return true;
    },
    /** Cancels the pending removal of vanished ports. */
    cancel,
  };

  function arm(pin: LocalPreviewPin): void {
    if (pending?.pin === pin) return;
    cancel();
    const timer = setTimeout(() => {
      pending = null;
      release(pin).catch(() => {});
    }, PIN_RELEASE_GRACE_MS).unref();
    pending = { pin, timer };
  }

  function cancel(): void {
    clearTimeout(pending?.timer);
    pending = null;
  }

  async function release(pin: LocalPreviewPin): Promise<void> {
    const reported = readReportedPorts();
    if (!reported || findSelectedPin() !== pin) return;
    const ports = pin.ports.filter((port) => reported.includes(port));
    if (ports.length < pin.ports.length) await changePorts(pin, ports);
  }
}
