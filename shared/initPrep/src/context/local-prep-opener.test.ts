import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { expect, test, vi } from "vitest";
import { cleanupDestroyedDesktopProjectState } from "../selection/cleanup-destroyed-project.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createLocalPrepState, type DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createDesktopInitRequestValidationError } from "../state/request-validation-error.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createActiveLocalWork } from "./active-local-work.ts";
import { createLocalPrepOpener } from "./local-prep-opener.ts";

const BUSY = "Desktop setup is already running for this project.";
const selectedAgents = { codex: true, claudeCode: false };
const work = { operation: "prepare_bundle", selectedAgents } as const;

/** Opens one project twice, as two requests do. */
async function openTwice() {
  const events: AnyLocalPrepSnapshot[] = [];
  const onChange = vi.fn();
  const activeWork = createActiveLocalWork({ onChange });
  const open = createLocalPrepOpener({
    accountScopeProvider: async () => createForgebayAccountScope({ viewerUserId: "mira" }),
    activeWork,
    homeDir: createTestProject().root,
    onEvent: (snapshot) => events.push(snapshot),
  });
  const request = { repo: { repoRoot: "/work/shop", projectId: "shop-1", alias: "shop" } };
  const [context, other] = [await open(request), await open(request)];
  const start = () =>
    context.replaceState(
      createLocalPrepState({
        dirtyWorktree: null,
        pendingBundleDataKeyPath: "",
        projectLayoutClaims: null,
        repo: context.repo,
        selectedAgents,
        shallowRepoWarnings: [],
      }),
    );
  return { activeWork, context, events, onChange, other, start };
}

test("edits made while an operation runs are neither lost nor overwritten", async () => {
  const { context, events, other, start } = await openTwice();
  const say = (text: string) => (state: DesktopLocalPrepState) => {
    state.currentMessage += text;
  };
  await expect(context.changeState(say("!"))).rejects.toThrow("Desktop local prep state does not exist.");
  await expect(context.claimLayout()).rejects.toThrow("The project's folder is gone: /work/shop.");
  await start();
  await context.trackWork(work, async () => {
    await context.changeState(say(" a"));
    await Promise.all([
      other.changeState((state) => {
        state.githubAccessMode = "ssh";
      }),
      context.changeState(say(" b")),
      other.changeState(say(" c")),
    ]);
    const refused = other.changeState((state) => {
      say(" d")(state);
      throw new Error("no");
    });
    await expect(refused).rejects.toThrow("no");
  });
  const end = { currentMessage: "Review setup scans before running them. a b c", githubAccessMode: "ssh" };
  expect(await context.loadState()).toMatchObject(end);
  expect(events.length).toBe(5);
  expect(events.at(-1)).toMatchObject(end);
});

test("a change doesn't restore a project that is deleted meanwhile", async () => {
  const { context, start } = await openTwice();
  await start();
  const change = context.changeState(async () => {
    await cleanupDestroyedDesktopProjectState({ ...context.project, alias: "shop" });
  });
  await expect(change).rejects.toThrow("Desktop local prep state does not exist.");
  expect(await context.loadState()).toBeNull();
});

test("a project has one piece of work at a time, which can be looked up and shows in snapshots", async () => {
  const { activeWork, context, onChange, other, start } = await openTwice();
  await start();
  await context.trackWork(work, async ({ snapshotFields }) => {
    snapshotFields.codexInstalling = true;
    expect(await other.changeState(() => {})).toMatchObject({ codexInstalling: true });
    await expect(other.trackWork(work, async () => {})).rejects.toThrow(BUSY);
    await expect(other.takeOver(async () => {})).rejects.toThrow(BUSY);
    expect(activeWork.describe("shop-1")).toMatchObject({
      operation: "prepare_bundle",
      pid: process.pid,
      selectedAgents,
    });
    expect([activeWork.isActive(), activeWork.describe("other")]).toEqual([true, null]);
  });
  expect(await context.changeState(() => {})).not.toHaveProperty("codexInstalling");
  expect([activeWork.isActive(), activeWork.describe("shop-1"), onChange.mock.calls.length]).toEqual([false, null, 2]);
});

test("giving a project up stops work that can be stopped, and waits for its end", async () => {
  const { activeWork, context, other } = await openTwice();
  const steps: string[] = [];
  const scans = context.trackWork({ ...work, canBeStopped: true }, async ({ signal }) => {
    steps.push("began");
    await new Promise((resolve) => signal.addEventListener("abort", resolve));
    steps.push(signal.reason.code);
    await new Promise(setImmediate);
    steps.push("ended");
  });
  await vi.waitFor(() => expect(steps).toEqual(["began"]));
  await other.takeOver(async () => {
    steps.push("taken over");
    // Giving up a project doesn't count as work: pages can't attach to it, and updates needn't wait for it.
    expect([activeWork.isActive(), activeWork.describe("shop-1")]).toEqual([false, null]);
    await expect(context.trackWork(work, async () => {})).rejects.toThrow(BUSY);
  });
  await scans;
  expect(steps).toEqual(["began", "ABORT_ERR", "ended", "taken over"]);
});

test("an operation that waited while the project was given up leaves nothing in its folder", async () => {
  const { context, other, start } = await openTwice();
  await start();
  const [, claim] = await Promise.allSettled([context.removeState(), other.claimLayout()]);
  expect(claim).toMatchObject({ reason: { message: "Desktop setup state was destroyed." } });
});

test("saves a failure in the state, without its secrets", async () => {
  const { context, start } = await openTwice();
  const fail = (error: unknown) =>
    context.recordFailure(
      (state) => {
        state.phase = "failed_recoverable";
      },
      async () => {
        throw error;
      },
    );
  await expect(fail(new Error("full"))).rejects.toThrow("full");
  await start();
  await expect(fail(createDesktopInitRequestValidationError("what?"))).rejects.toThrow("what?");
  expect(await context.loadState()).toMatchObject({ phase: "local_scan_pending", latestError: null });

  const error = new Error("fatal: unable to access 'https://mira:key@code.example/a/'", { cause: "secret" });
  const known = { desktopInitErrorCode: "no_access", retryable: false, userMessage: "Sign in.", token: "secret" };
  const { latestError, phase } = await fail(Object.assign(error, known));
  expect(phase).toBe("failed_recoverable");
  expect(latestError).toEqual({
    code: "no_access",
    message: "fatal: unable to access 'https://code.example/a/'",
    requestId: null,
    retryable: false,
    userMessage: "Sign in.",
  });
});

test("sends pages a failure that can't be saved", async () => {
  const { context, events, start } = await openTwice();
  await start();
  const failed = context.recordFailure(
    (state) => {
      state.phase = "failed_recoverable";
      // JSON can't hold a BigInt, so saving fails as it does on a full disk.
      state.setupThreadModelChoice = 1n;
    },
    async () => {
      throw new Error("full");
    },
  );
  await expect(failed).rejects.toThrow("BigInt");
  expect(events.at(-1)).toMatchObject({ phase: "failed_recoverable", latestError: { message: "full" } });
  expect(await context.loadState()).toMatchObject({ phase: "local_scan_pending" });
});
