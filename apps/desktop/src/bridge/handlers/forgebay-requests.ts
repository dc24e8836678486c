/*
 * Checks the untyped values that pages send about the selected machine, its ports, its localhost
 * owner and its cleanup, and rebuilds them as typed requests. A required field that is missing or
 * malformed throws, whereas an optional one falls back to null or false. Nothing is stored between
 * calls. The preview context builds on the port context, and the localhost owner request that may
 * be null builds on the strict one.
 */
import { readText } from "@orvane/forgebay-core/read-value";
import {
  type DesktopPortRuntimeContext,
  normalizeDesktopPortRuntimeContext as readPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";
import { isPort } from "@orvane/port-forwarding/project-port-forwarding-policy";
import { type DesktopLocalhostOwner, normalizeDesktopLocalhostOwner } from "../../settings/desktop-settings.ts";
import { object, oneOf, record, text } from "../checks.ts";
import type {
  DesktopLocalPreviewRuntimeContext,
  DesktopPortRuntimeContextOptions,
  DesktopSelectedForgebayState,
  DestroyedDesktopProjectCleanupRequest,
} from "../contract/forgebay.ts";
import { AGENTS, type Agent } from "../contract/onboarding.ts";

/** The empty text selects no machine. */
export function normalizeDesktopForgebayAlias(value: unknown): string {
  if (typeof value !== "string") throw new Error("Invalid desktop forgebay alias.");
  return value.trim();
}

/** Null clears the selection; so does a machine of another provider. */
export function normalizeDesktopSelectedForgebayState(value: unknown): DesktopSelectedForgebayState | null {
  if (value === null || value === undefined) return null;
  const state = object(value, "Invalid desktop selected forgebay state.");
  // Comes before the provider check, so a machine without a name is an error even when its
  // provider would have led to null: `{ alias: " ", provider: "other" }` throws.
  const alias = text(state.alias, "Desktop selected forgebay state requires an alias.");
  if (state.provider !== "e2b") return null;
  // An unknown power state and a blank id or label become null instead of failing the request.
  return {
    alias,
    provider: state.provider,
    powerState: readPowerState(state.powerState),
    resetTargetInstanceId: readText(state.resetTargetInstanceId) || null,
    resetTargetLabel: readText(state.resetTargetLabel) || null,
  };
}

export function normalizeDesktopPortRuntimeContext(value: unknown): DesktopPortRuntimeContext | null {
  if (value === null || value === undefined) return null;
  const context = object(value, "Invalid desktop port runtime context.");
  // The shared reader answers null for a context of another provider, so a nameless one would pass
  // as "no context" without this loop. The loop checks and drops the texts it reads; the names in
  // the result come from the reader.
  for (const identity of ["primaryAlias", "primaryInstanceId", "executionInstanceId"]) {
    text(context[identity], "Desktop port runtime context requires thread identity.");
  }
  return readPortRuntimeContext(context);
}

/** An older page sends no options at all. */
export function normalizeDesktopPortRuntimeContextOptions(value: unknown): DesktopPortRuntimeContextOptions {
  // Absent means undefined here. Null goes on to the object check and throws.
  if (value === undefined) return { localhostOwnerAware: false };
  const options = object(value, "Invalid desktop port runtime context options.");
  // A value such as "yes" or 1 counts as false; it isn't an error.
  return { localhostOwnerAware: options.localhostOwnerAware === true };
}

export function normalizeDesktopLocalPreviewRuntimeContext(value: unknown): DesktopLocalPreviewRuntimeContext | null {
  const context = normalizeDesktopPortRuntimeContext(value);
  if (!context) return null;
  // The cast holds because a context that isn't null means `value` has passed the object check in
  // the call above.
  const { powerState, sleepPending } = value as Record<string, unknown>;
  return { ...context, powerState: readPowerState(powerState), sleepPending: sleepPending === true };
}

/** Null makes localhost follow the selected machine again. */
export function normalizeDesktopLocalhostOwnerRequest(value: unknown): DesktopLocalhostOwner | null {
  // Undefined doesn't clear the owner: it takes the strict path, like a real owner.
  return value === null ? null : requireLocalhostOwner(value);
}

export function requireLocalhostOwner(value: unknown): DesktopLocalhostOwner {
  let owner: DesktopLocalhostOwner | null;
  // The reader can refuse an owner by throwing or by returning null. Both ways end in the same
  // message, and a thrown error stays available as the cause.
  try {
    owner = normalizeDesktopLocalhostOwner(value);
  } catch (cause) {
    throw new Error("Invalid localhost owner.", { cause });
  }
  if (!owner) throw new Error("Invalid localhost owner.");
  return owner;
}

export function normalizeDesktopRemotePort(value: unknown): number {
  // Accepts whole numbers from 1 to 65535. The check also narrows the type, which is why `value`
  // can be returned as a number.
  if (!isPort(value)) throw new Error("Invalid desktop remote port.");
  return value;
}

export function normalizeDesktopAgentAuthRefreshRequest(value: unknown): { agent: Agent; alias: string } {
  const invalid = "Invalid desktop agent auth refresh request.";
  const request = record(value, invalid);
  // One message serves a bad request, a bad agent and a bad alias, so the caller can't tell from
  // it which part failed.
  return { agent: oneOf(request.agent, AGENTS, invalid), alias: text(request.alias, invalid) };
}

export function normalizeDestroyedDesktopProjectCleanupRequest(value: unknown): DestroyedDesktopProjectCleanupRequest {
  const request = record(value, "Invalid destroyed desktop project cleanup request.");
  // Only the alias is required. `{ alias: " box ", projectId: " ", canonical: " c " }` gives the
  // alias "box", the canonical "c" and null for the other three.
  return {
    alias: text(request.alias, "Destroyed desktop project cleanup requires an alias."),
    canonical: readText(request.canonical) || null,
    projectFingerprint: readText(request.projectFingerprint) || null,
    projectId: readText(request.projectId) || null,
    providerInstanceId: readText(request.providerInstanceId) || null,
  };
}

function readPowerState(value: unknown): "running" | "sleeping" | null {
  // The match is exact, so "off" gives null.
  return value === "running" || value === "sleeping" ? value : null;
}
