/*
 * Turns the service's state into finished text lines and callbacks for the tray. The running
 * entries have their request ids bound into their stop callbacks, so the tray needs no ids. The
 * result is a snapshot: its texts and callbacks keep the state they were built from, so a changed
 * state needs a newly built menu.
 */
import type { ComputerAccessMenuState } from "../service/create-desktop-computer-access-service.ts";

/** The tray's section about what agents do on this computer. */
export interface ComputerAccessMenu {
  statusLine: string;
  onToggle(): void;
  alwaysAllowLine: string | null;
  onAlwaysAllow(): void;
  running: readonly { label: string; onStop(): void }[];
  /** Requests that wait for the person's approval. */
  pendingCount: number;
}

export interface ComputerAccessMenuInput {
  alwaysAllowCount: number;
  onAlwaysAllow(): void;
  onStop(requestId: string): void;
  onToggle(isPaused: boolean): void;
  state: ComputerAccessMenuState;
}

/** Null unless computer access is on or paused. */
export function buildComputerAccessMenu({
  alwaysAllowCount,
  onAlwaysAllow,
  onStop,
  onToggle,
  state: { pendingCount, running, status },
}: ComputerAccessMenuInput): ComputerAccessMenu | null {
  if (status !== "on" && status !== "paused") return null;
  const isPaused = status === "paused";
  const places = alwaysAllowCount === 1 ? "project or forgebay" : "projects and forgebays";
  return {
    statusLine: `Computer access: ${isPaused ? "Paused" : "On"}`,
    // Passes on the state that the menu showed, not the one wanted: a click while it says "Paused"
    // calls onToggle(true).
    onToggle: () => onToggle(isPaused),
    alwaysAllowLine: alwaysAllowCount > 0 ? `Always allow: ${alwaysAllowCount} ${places}` : null,
    onAlwaysAllow,
    running: running.map(({ label, requestId }) => ({ label, onStop: () => onStop(requestId) })),
    pendingCount,
  };
}
