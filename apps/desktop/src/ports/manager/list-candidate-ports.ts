import { MAX_LOOPBACK_PORT_SHIFT, MAX_PORT } from "../../foundation/listen-on-loopback-port.ts";
import { MIN_UNPRIVILEGED_PORT } from "../claims/create-desktop-localhost-port-listener.ts";

/** Ports below 1024 are hard to get, so the search for another port skips them: after 80 comes 8080. */
const PRIVILEGED_PORT_ALTERNATE_OFFSET = 8_000;

/** The local ports to try, in order. `pinned` is what an earlier search has found. */
export function listCandidatePorts({
  isSearching,
  pinned,
  preferred,
}: {
  isSearching: boolean;
  pinned: number | null;
  preferred: number | null;
}): number[] {
  if (preferred === null) return [];
  if (!isSearching) return [pinned ?? preferred];
  const first = pinned === null ? preferred : pinned + 1;
  const next = first + (first < MIN_UNPRIVILEGED_PORT ? PRIVILEGED_PORT_ALTERNATE_OFFSET : 1);
  const alternates = Array.from({ length: MAX_LOOPBACK_PORT_SHIFT }, (_, shift) => next + shift);
  return [first, ...alternates].filter((port) => port <= MAX_PORT);
}
