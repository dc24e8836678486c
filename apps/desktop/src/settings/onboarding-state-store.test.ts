/*
 * Exercises the onboarding store against real files in a temporary folder that is made and removed
 * around each test. Fresh stores are opened on the same path, which shows that a result comes from
 * disk and not from memory. The cases cover separate accounts, a missing account, unusable files
 * and refused records.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createDesktopOnboardingStateStore, resolveDesktopOnboardingStatePath } from "./onboarding-state-store.ts";

let folder: string;
let statePath: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "onboarding-"));
  statePath = resolveDesktopOnboardingStatePath(join(folder, "profile"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const storeOf = (userId: string | null) =>
  createDesktopOnboardingStateStore({ statePath, readViewerUserId: async () => userId });

test("accounts keep separate records, also when several calls overlap", async () => {
  let viewer = "ann";
  const store = createDesktopOnboardingStateStore({ statePath, readViewerUserId: async () => viewer });
  // Not awaited on purpose: the store asks for the viewer before its first pause, so this call
  // belongs to "ann" although `viewer` changes while it is still running.
  const asAnn = store.setState({
    currentStep: " project ",
    mobilePromptDismissed: "true",
    updatedAt: "never",
    more: 1,
  });
  viewer = "bob";
  await Promise.all([asAnn, store.setState({ currentStep: "agents" }), store.getState()]);

  const ann = await storeOf("ann").getState();
  // The text "true" doesn't count as true, the unknown key is gone, and the time of saving has
  // replaced "never".
  expect(ann).toEqual({
    version: 1,
    currentStep: "project",
    inFlightOperationId: null,
    lastSelectedProjectRoot: null,
    mobilePromptDismissed: false,
    updatedAt: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  await store.clearState();
  expect(await store.getState()).toMatchObject({ currentStep: null, updatedAt: null });
  expect(await storeOf("ann").getState()).toEqual(ann);
  // The mask drops the file type bits, which `mode` holds beside the permissions.
  expect(statSync(statePath).mode & 0o777).toBe(0o600);
  expect(statSync(dirname(statePath)).mode & 0o777).toBe(0o700);
});

test("without an account nothing is read or written", async () => {
  expect(await storeOf(null).getState()).toMatchObject({ version: 1, currentStep: null });
  const refusal = "Desktop onboarding state requires a signed-in account.";
  await expect(storeOf(null).setState({})).rejects.toThrow(refusal);
  await expect(storeOf(null).clearState()).rejects.toThrow(refusal);
  // Even the profile folder is missing, so the account is checked before any work on disk.
  expect(existsSync(dirname(statePath))).toBe(false);
});

// The last column counts the copies kept aside: an older file still parses and is simply
// overwritten, while a damaged one is renamed first.
test.each([
  ["a file of an older version", JSON.stringify({ version: 1, currentStep: "old" }), 0],
  ["a damaged file", '{ "version": 2,', 1],
])("reads %s as if it were empty", async (_name, content, keptAside) => {
  // This first save creates the profile folder, without which the next line would fail.
  await storeOf("ann").setState({});
  writeFileSync(statePath, content);
  expect(await storeOf("ann").getState()).toMatchObject({ currentStep: null });
  await storeOf("ann").setState({ currentStep: "new" });
  expect(Object.keys(JSON.parse(readFileSync(statePath, "utf8")).stateByUserId)).toEqual(["ann"]);
  expect(readdirSync(dirname(statePath)).filter((name) => name.includes(".corrupt-"))).toHaveLength(keptAside);
});

test.each([
  [[], "Invalid desktop onboarding state."],
  [{ currentStep: 1 }, "Invalid desktop onboarding current step."],
  [{ inFlightOperationId: {} }, "Invalid desktop onboarding operation id."],
  [{ lastSelectedProjectRoot: false }, "Invalid desktop onboarding project root."],
])("refuses the record %j before it touches the file", async (state, message) => {
  await expect(storeOf("ann").setState(state)).rejects.toThrow(message);
  expect(existsSync(statePath)).toBe(false);
});
