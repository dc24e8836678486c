/*
 * Pins down the pure decision functions of the init contract: phase names, size limits, resuming,
 * registry conflicts and the text for a lock holder. Most cases are table rows that pair an input
 * with its exact result. None of them touches files or the network, so a failing row points
 * straight at a changed rule.
 */
import { expect, test } from "vitest";
import { evaluateDesktopInitBundleSize } from "./bundle.ts";
import { formatDesktopInitLockHolder } from "./lock-holder.ts";
import { DESKTOP_INIT_PHASES, isDesktopInitPhase, isDesktopInitWorkflowOwnedPhase } from "./phases.ts";
import { resolveDesktopInitRegistryConflict } from "./registry-conflict.ts";
import { type DesktopInitResumeContext, resolveDesktopInitResumeDecision } from "./resume-decision.ts";

test("phases are known by their exact name, and the remote workflow owns seven consecutive ones", () => {
  expect(["Complete", " complete", "bundle_prepared", "complete"].map(isDesktopInitPhase)).toEqual([
    false,
    false,
    false,
    true,
  ]);
  // Positions 9 to 15 run from "remote_provisioning" to "finalizing_remote_setup". Adding or
  // moving a phase before or among them shifts this slice.
  expect(DESKTOP_INIT_PHASES.filter(isDesktopInitWorkflowOwnedPhase)).toEqual(DESKTOP_INIT_PHASES.slice(9, 16));
});

const GIB = 1024 ** 3;
// The limits are inclusive: 15 GiB unpacked plus 10 GiB encrypted is exactly 25 GiB and passes.
// One more unpacked byte breaks both limits at once, since it also counts in the sum, and the
// reasons must come in this order.
test.each([
  ["both limits just met", 15 * GIB, 10 * GIB, []],
  ["one encrypted byte more", 15 * GIB, 10 * GIB + 1, ["combined_limit_exceeded"]],
  ["one staged byte more", 15 * GIB + 1, 10 * GIB, ["uncompressed_limit_exceeded", "combined_limit_exceeded"]],
])("checks the bundle's size: %s", (_name, uncompressedSizeBytes, encryptedSizeBytes, reasons) => {
  expect(evaluateDesktopInitBundleSize({ uncompressedSizeBytes, encryptedSizeBytes })).toEqual({
    ok: reasons.length === 0,
    reasons,
  });
});

const lostKey = { kind: "destroy_required", reason: "missing_pending_data_key" };
/**
 * The context in which there is nothing to resume. Each row below overrides only the fields it is
 * about.
 */
const nothing: DesktopInitResumeContext = {
  localLock: "none",
  reattachableLocalWork: false,
  jobPhase: null,
  localState: "none",
  pendingBundleDataKey: false,
};
// Rows that set several fields show which one wins: a live lock comes before a complete job, and a
// job's phase comes before the local state. A pending envelope without its data key can't be
// delivered, so the init must be destroyed.
test.each<[Partial<DesktopInitResumeContext>, object]>([
  [{ localLock: "live", reattachableLocalWork: true, jobPhase: "complete" }, { kind: "reattach_local" }],
  [{ localLock: "live", jobPhase: "complete" }, { kind: "blocked_by_live_lock" }],
  [{ jobPhase: "complete", localState: "pre_upload" }, { kind: "open_forgebay" }],
  [{ jobPhase: "destroyed" }, { kind: "start_over_after_destroy" }],
  [{ jobPhase: "remote_setup_running" }, { kind: "open_setup_thread" }],
  [{ jobPhase: "awaiting_decrypt_key_envelope", pendingBundleDataKey: true }, { kind: "deliver_key_envelope" }],
  [{ jobPhase: "awaiting_decrypt_key_envelope" }, lostKey],
  [{ jobPhase: "failed_recoverable", localState: "pre_upload" }, { kind: "resume_remote" }],
  [{ jobPhase: "remote_provisioning", localLock: "stale" }, { kind: "resume_remote" }],
  [{ localState: "pre_upload" }, { kind: "resume_local" }],
  [{ localState: "upload_committed_pending_envelope", pendingBundleDataKey: true }, { kind: "deliver_key_envelope" }],
  [{ localState: "upload_committed_pending_envelope" }, lostKey],
  [{ localState: "upload_committed" }, { kind: "resume_remote" }],
  [{ localLock: "stale" }, { kind: "start_new" }],
])("decides how to resume an init: %j", (context, decision) => {
  expect(resolveDesktopInitResumeDecision({ ...nothing, ...context })).toEqual(decision);
});

/**
 * `own` has the fingerprint that the test selects, so meeting it through its alias is no conflict.
 */
const own = { alias: "shop", initStatus: "complete", projectFingerprint: "mine" } as const;
const other = { alias: "shop", initStatus: null, projectFingerprint: null };
test.each([
  ["a finished project wins over an alias", own, other, { kind: "project_complete", alias: "shop" }],
  ["an unfinished project", { ...own, initStatus: null }, null, { kind: "project_incomplete", alias: "shop" }],
  ["an alias of an unknown project", null, other, { kind: "alias_conflict", ...other }],
  ["the project's own alias", null, own, { kind: "none" }],
])("finds the conflict in the registry: %s", (_name, project, alias, conflict) => {
  expect(resolveDesktopInitRegistryConflict({ project, alias, selectedProjectFingerprint: "mine" })).toEqual(conflict);
});

// The action is trimmed, and a blank one becomes "init", hence the doubled word in the second row.
test.each([
  [{ surface: "desktop", action: " local_prep " } as const, "desktop init local_prep in /src/shop (pid 7)"],
  [{ surface: "cli", action: " " } as const, "fgb init init in /src/shop (pid 7)"],
])("describes the lock holder %j", (owner, text) => {
  expect(formatDesktopInitLockHolder({ ...owner, cwd: "/src/shop", pid: 7 })).toBe(text);
});
