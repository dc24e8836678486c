import { LONGEST_TIMER_MS } from "@orvane/forgebay-core/time-limit";
import type { DesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import type { ComputerAccessWindows } from "../windows/create-computer-access-windows.ts";
import type { BackendCalls, ComputerAccessViewer } from "./create-backend-calls.ts";
import type { PhonePairingOffer } from "./pending-update.ts";

export interface PhonePairingDeps {
  allowlist: Pick<DesktopComputerAccessAllowlist, "setPairedPhone">;
  backend: Pick<BackendCalls, "logEvent" | "tell">;
  getViewer(): ComputerAccessViewer | null;
  /** Whether computer access is on at this moment. */
  isOn(): boolean;
  now(): number;
  onChange(): void;
  windows: Pick<ComputerAccessWindows, "confirmPhonePairing">;
}

/** Asks at this computer whether a phone may approve requests: the service alone can't pair one. */
export function createPhonePairing({ allowlist, backend, getViewer, isOn, now, onChange, windows }: PhonePairingDeps) {
  let open: { pairingId: string; controller: AbortController } | null = null;
  /** The offer that was shown last: the service may repeat it after the person has answered. */
  let shownPairingId: string | null = null;
  return { close, follow };

  function follow(offer: PhonePairingOffer | null, computerName: string): void {
    if (open && open.pairingId !== offer?.pairingId) close();
    if (!offer || open || offer.pairingId === shownPairingId) return;
    show(offer, computerName).catch((error: unknown) => backend.logEvent("phone_pairing_failed", { error }));
  }

  function close(): void {
    open?.controller.abort();
    open = null;
  }

  async function show({ code, expiresAt, name, pairingId }: PhonePairingOffer, computerName: string): Promise<void> {
    const viewer = getViewer();
    if (!viewer) return;
    const controller = new AbortController();
    const { signal } = controller;
    const own = { pairingId, controller };
    open = own;
    shownPairingId = pairingId;
    // Closes the window when the offer expires: the phone stops waiting, and the service sends no update about it.
    const timer = setTimeout(() => controller.abort(), Math.min(Math.max(0, expiresAt - now()), LONGEST_TIMER_MS));
    let isAllowed: boolean;
    try {
      const email = viewer.email ?? "";
      isAllowed = await windows.confirmPhonePairing({ email, computerName, phoneName: name, code, signal });
    } finally {
      clearTimeout(timer);
      if (open === own) open = null;
    }
    if (signal.aborted || getViewer()?.userId !== viewer.userId || !isOn()) return;
    if (!isAllowed) {
      await backend.tell("declinePhonePairing", { pairingId });
      return;
    }
    // Saved before the service is told, so that the phone's approvals count as soon as it is paired.
    await allowlist.setPairedPhone({ userId: viewer.userId, pairingId, now: now() });
    onChange();
    await backend.tell("confirmPhonePairing", { pairingId });
  }
}
