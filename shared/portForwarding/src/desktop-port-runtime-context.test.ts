/*
 * Checks how a raw context is normalized, and which differences the two comparisons take notice
 * of. Both tests start from the same raw input, which has no policy of its own.
 */
import { expect, test } from "vitest";
import {
  desktopPortPoliciesEqual,
  desktopPortRuntimeContextsEqual,
  normalizeDesktopPortRuntimeContext,
} from "./desktop-port-runtime-context.ts";

/**
 * The blank fingerprint falls back to the primary instance id, and `extra` is dropped.
 */
const sent = {
  primaryAlias: " web ",
  primaryInstanceId: "i-1",
  executionInstanceId: "i-2",
  computeProvider: "e2b",
  projectFingerprint: " ",
  extra: true,
};

test("fills in a context's defaults, returns null for an incomplete one, and refuses a bad policy", () => {
  expect(normalizeDesktopPortRuntimeContext(sent)).toEqual({
    primaryAlias: "web",
    primaryInstanceId: "i-1",
    executionInstanceId: "i-2",
    computeProvider: "e2b",
    projectFingerprint: "i-1",
    portForwarding: { configurationRevision: 0, enabled: true, defaultAction: "forward", rules: [] },
  });
  // The provider must match in letter case, and an id of spaces counts as absent.
  for (const bad of [null, "text", { ...sent, computeProvider: "E2B" }, { ...sent, executionInstanceId: " " }]) {
    expect(normalizeDesktopPortRuntimeContext(bad)).toBeNull();
  }
  // An empty object is a given policy, so the defaults don't replace it and its absent revision is
  // refused.
  expect(() => normalizeDesktopPortRuntimeContext({ ...sent, portForwarding: {} })).toThrow("configurationRevision");
});

test("a change of policy is not a change of machine", () => {
  const before = normalizeDesktopPortRuntimeContext(sent)!;
  // Only the revision differs, which is enough to make the policies unequal.
  const after = { ...before, portForwarding: { ...before.portForwarding, configurationRevision: 1 } };
  expect(desktopPortRuntimeContextsEqual(before, after)).toBe(true);
  expect(desktopPortPoliciesEqual(before.portForwarding, after.portForwarding)).toBe(false);
  expect(desktopPortRuntimeContextsEqual(before, { ...before, executionInstanceId: "i-3" })).toBe(false);
  expect(desktopPortRuntimeContextsEqual(before, null)).toBe(false);
  expect(desktopPortRuntimeContextsEqual(null, null)).toBe(true);
});
