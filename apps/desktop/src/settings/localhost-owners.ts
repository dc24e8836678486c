import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import {
  type DesktopPortRuntimeContext,
  normalizeDesktopPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";

/** The machine on which an account keeps localhost. */
export interface DesktopLocalhostOwner {
  context: DesktopPortRuntimeContext;
  /** The machine's name in the web application's sidebar. */
  label: string;
  /** The thread's id, only for the link back to it: connections are routed by `context`. */
  clientThreadId: string | null;
}

export type DesktopLocalhostOwners = Record<string, DesktopLocalhostOwner>;

/** Gives null for an incomplete owner, but throws for one whose forwarding policy is invalid. */
export function normalizeDesktopLocalhostOwner(value: unknown): DesktopLocalhostOwner | null {
  const owner = readRecord(value);
  const context = normalizeDesktopPortRuntimeContext(owner.context);
  const label = readText(owner.label);
  return context && label ? { context, label, clientThreadId: readText(owner.clientThreadId) || null } : null;
}

/** `reject` gets the error of each invalid owner. If it throws, this fails; otherwise only that owner is dropped. */
export function normalizeDesktopLocalhostOwners(
  value: unknown,
  reject: (error: unknown) => void,
): DesktopLocalhostOwners {
  const owners = new Map<string, DesktopLocalhostOwner>();
  for (const [key, entry] of Object.entries(readRecord(value))) {
    const userId = key.trim();
    if (!userId) continue;
    try {
      const owner = normalizeDesktopLocalhostOwner(entry);
      if (owner) owners.set(userId, owner);
    } catch (error) {
      reject(error);
    }
  }
  return Object.fromEntries(owners);
}
