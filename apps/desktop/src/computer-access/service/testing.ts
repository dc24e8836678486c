/*
 * Runs the real service, allowlist and state stores against a temporary folder, while plain fakes
 * stand in for the backend, windows, commands, files, notifications and lock screen. The fakes
 * record what the service asks in shared arrays, and a test steers it by answering an entry there
 * or by replacing a function in `answers`. A test first awaits `start`, then pushes requests with
 * `list`, which also stores the payloads that a later claim returns. Cards, pairings and runs stay
 * pending until the test settles them or they are aborted or stopped.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { ComputerAccessFunctionName } from "../../service-client/computer-access-functions.ts";
import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { GetRequest, RunRequest } from "../computer-access-request.ts";
import type { RunOutcome } from "../executor/computer-access-run.ts";
import type { CopyOutcome } from "../files/computer-access-copy.ts";
import { createDesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import { createDesktopComputerAccessState } from "../stores/create-desktop-computer-access-state.ts";
import type { ComputerAccessWindows } from "../windows/create-computer-access-windows.ts";
import { createDesktopComputerAccessService } from "./create-desktop-computer-access-service.ts";

type Question<Name extends "confirmPhonePairing" | "requestApproval"> = Parameters<ComputerAccessWindows[Name]>[0] & {
  signal: AbortSignal;
};

/** A card or window that a test answers. Aborting `asked.signal` closes it. */
export interface OpenWindow<Asked, Answer> {
  asked: Asked;
  answer(answer: Answer): void;
}

/**
 * Fields shared by both request builders. They are spread shallowly, so a `change` with its own
 * `display` or `setting` must give that whole object.
 */
const DETAILS = {
  display: {
    forgebayName: "tidewatch",
    projectName: "harbour",
    threadTitle: "Zoom the chart",
    sourceRole: "thread",
    destination: "~/inbox",
    alwaysAllowAvailable: true,
  },
  setting: { level: "ask", source: null, endsAt: null, standingAccessAllowed: true },
  projectAnchorId: "project-1",
  sourceInstanceId: "forgebay-1",
  clientThreadId: "thread-1",
  phoneApprovedAt: null,
  phoneApprovedPairingId: null,
};

/**
 * `change` is spread last and typed as a plain object, so it can replace any field, even with a
 * wrong shape that the compiler won't report. Passing a `payload` drops the default command,
 * reason and timeout together.
 */
export function runRequest(requestId: string, change: object = {}): RunRequest {
  const payload = { command: "git pull", cwd: null, timeoutMs: 30_000, reason: "To be up to date" };
  return { requestId, operation: "run", payload, ...DETAILS, ...change };
}

export function getRequest(requestId: string, change: object = {}): GetRequest {
  return { requestId, operation: "get", payload: { path: "~/notes", reason: "To read" }, ...DETAILS, ...change };
}

export const NOTES: CopyableItem = {
  status: "ok",
  itemKind: "folder",
  realPath: "/home/mira/notes",
  name: "notes",
  sizeBytes: 5,
  fileCount: 2,
  cloudOnlyCount: 0,
  sensitive: false,
};

/** The computer access service with fakes for the person, the agents, the commands and the files. */
export function setUpService({ enabled = true } = {}) {
  // Each call gets its own folder, so tests never share stored permissions or a computer id.
  const userDataPath = mkdtempSync(join(tmpdir(), "computer-access-"));
  const log = vi.fn();
  const state = createDesktopComputerAccessState({ userDataPath });
  const allowlist = createDesktopComputerAccessAllowlist({ userDataPath, encryption: null, log });

  const calls: [name: string, args: Record<string, unknown>][] = [];
  const viewer = { userId: "mira", email: "mira@example", computerAccessAvailable: true };
  // Looked up by name at each call, so a test can replace an entry even after the service has
  // started. The `never` parameter lets each handler declare just the arguments it reads.
  const answers: Partial<Record<ComputerAccessFunctionName, (args: never) => unknown>> = {
    getViewer: () => viewer,
    // `payloads` is declared further down, which works because this function first runs after the
    // setup has passed that line.
    claim: ({ requestId }: { requestId: string }) => ({ ok: true, payload: payloads.get(requestId) }),
    outputUploadUrl: () => ({ uploadUrl: "http://storage/output" }),
  };
  const payloads = new Map<string, object>();
  const subscriptions: { computerId: string; onUpdate(value: unknown): void; isOpen: boolean }[] = [];
  const controlPlane = {
    async callComputerAccess(name: ComputerAccessFunctionName, args: object = {}) {
      // The computer id is random for each new folder, so it is left out to let tests compare the
      // recorded arguments exactly.
      const { computerId: _, ...others } = args as Record<string, unknown>;
      // Viewer lookups are answered but not recorded, so they don't show up among the calls a test
      // checks.
      if (name !== "getViewer") calls.push([name, others]);
      // A function without an entry, or whose handler returns null or undefined, answers `{ ok:
      // true }`. A handler that throws rejects the call, since this method is async.
      return answers[name]?.(args as never) ?? { ok: true };
    },
    subscribeComputerRequests: vi.fn(async ({ computerId, onUpdate }: (typeof subscriptions)[0]) => {
      const subscription = { computerId, onUpdate, isOpen: true };
      subscriptions.push(subscription);
      // Changes the recorded object instead of removing it, so a test can still see that a
      // subscription existed and was closed.
      return { unsubscribe: () => Object.assign(subscription, { isOpen: false }) };
    }),
  };

  const cards: OpenWindow<Question<"requestApproval">, ComputerAccessApprovalAnswer>[] = [];
  const pairings: OpenWindow<Question<"confirmPhonePairing">, boolean>[] = [];
  const windows = {
    confirmEnable: vi.fn(async () => true),
    confirmResume: vi.fn(async () => true),
    confirmPhonePairing: (asked: object) => openWindow(pairings, asked as Question<"confirmPhonePairing">, false),
    requestApproval: (asked: object) =>
      openWindow<Question<"requestApproval">, ComputerAccessApprovalAnswer>(cards, asked as never, {
        action: "dismissed",
      }),
    setQueuedCount: vi.fn(),
    showApproval: vi.fn(),
  };

  const runs: { command: string; end(outcome?: Partial<RunOutcome>): void; stop(): void }[] = [];
  const executor = {
    run: vi.fn(({ command }: { command: string }) => {
      // The run stays pending until the test calls `end` or `stop`. A promise settles once, so the
      // first of them decides the outcome and later calls do nothing.
      const { promise: done, resolve } = Promise.withResolvers<RunOutcome>();
      const end = (outcome: object = {}) =>
        resolve({
          outcome: "completed",
          fullOutput: null,
          result: { kind: "run", exitCode: 0 },
          ...outcome,
        } as RunOutcome);
      // Replaces the outcome alone: the defaults in `end` remain, so a stopped run still carries a
      // result with exit code 0.
      const stop = () => end({ outcome: "stopped" });
      runs.push({ command, end, stop });
      return { done, stop };
    }),
  };
  const files = {
    inspect: vi.fn(async () => NOTES as CopyableItem),
    copy: vi.fn(
      async (_copy: { signal: AbortSignal }): Promise<CopyOutcome> => ({
        outcome: "completed",
        failureReason: null,
        result: null as never,
      }),
    ),
  };

  const shown: { title: string; body: string; isOpen: boolean; onStop?(): void; onClick?(): void }[] = [];
  let isLocked = false;
  // Does nothing until the service registers a listener, so `setLocked(false)` is harmless before
  // that.
  let unlock = () => {};
  const fetchImpl = vi.fn(async () => Response.json({ storageId: "output-1" }));
  const openThread = vi.fn();
  const service = createDesktopComputerAccessService({
    allowlist,
    controlPlane: controlPlane as never,
    executor,
    fetchImpl: fetchImpl as never,
    files,
    log,
    notifications: {
      show(notification) {
        // A copy, so that closing marks the recorded entry and leaves the service's own object
        // unchanged.
        const entry = { ...notification, isOpen: true };
        shown.push(entry);
        return { close: () => Object.assign(entry, { isOpen: false }) };
      },
    },
    openThread,
    powerMonitor: {
      getSystemIdleState: () => (isLocked ? "locked" : "active"),
      on: (_event: string, listener: () => void) => {
        // Keeps the latest listener, whichever event it was registered for.
        unlock = listener;
      },
    } as never,
    readComputerName: async () => "Desk",
    state,
    windows,
  });
  // The service stops before its folder is deleted, as its stores keep their files there.
  onTestFinished(() => {
    service.stop();
    rmSync(userDataPath, { recursive: true });
  });

  return {
    ...{ allowlist, answers, calls, cards, controlPlane, executor, fetchImpl, files, log, openThread, pairings, runs },
    ...{ service, shown, state, subscriptions, userDataPath, viewer, windows },
    async start(): Promise<void> {
      // Access is stored as enabled before the service starts, so that it starts for a person who
      // already turned it on. With `enabled` false the state stays off.
      if (enabled) await state.enable({ userId: "mira", email: "mira@example" });
      await service.start();
      // Drops the calls made during startup. The array is emptied in place because the test and
      // the fake backend hold the same one.
      calls.length = 0;
    },
    /** Sends an update with these requests, as the backend does. */
    list(requests: (GetRequest | RunRequest)[], change: object = {}): void {
      // Payloads are stored before the update goes out, since the service may claim a request as
      // soon as it hears of it.
      for (const { payload, requestId } of requests) payloads.set(requestId, payload);
      const account = { viewerUserId: "mira", active: true, activeComputerName: "Desk", available: true };
      const update = { ...account, phone: null, phonePairing: null, requests, ...change };
      // Each open subscription gets its own deep copy, so nothing the service does to an update
      // reaches the test's objects or another subscription.
      for (const { isOpen, onUpdate } of subscriptions) if (isOpen) onUpdate(structuredClone(update));
    },
    callsOf: (name: ComputerAccessFunctionName) => calls.filter(([called]) => called === name).map(([, args]) => args),
    setLocked(locked: boolean): void {
      // Set before the listener runs, so that a listener that asks for the idle state already gets
      // "active".
      isLocked = locked;
      if (!locked) unlock();
    },
  };
}

/**
 * Adds an entry for the test to answer and resolves with that answer, or with `closed` once the
 * signal is aborted. Either way the entry leaves the array, so the array holds just the windows
 * that are still open.
 */
function openWindow<Asked extends { signal: AbortSignal }, Answer>(
  windows: OpenWindow<Asked, Answer>[],
  asked: Asked,
  closed: Answer,
): Promise<Answer> {
  return new Promise((resolve) => {
    const answer = (value: Answer) => {
      // Found by identity, as positions shift when other windows close. After the first answer the
      // index is -1, so an abort that comes later removes nothing, and its `resolve` has no
      // effect.
      const at = windows.findIndex((window) => window.asked === asked);
      if (at >= 0) windows.splice(at, 1);
      resolve(value);
    };
    windows.push({ asked, answer });
    asked.signal.addEventListener("abort", () => answer(closed));
    // An abort event doesn't fire again for a signal that was aborted earlier, so this case needs
    // its own check. It comes after the push so that `answer` can remove the entry.
    if (asked.signal.aborted) answer(closed);
  });
}
