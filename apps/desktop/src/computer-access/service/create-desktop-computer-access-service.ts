/*
 * Builds the computer access service by wiring its parts together around one shared `session`
 * object. Pending requests reach the connection, which passes them to `decisions`; the requests
 * that are allowed go on to `runs`, and offers to pair a phone go to `pairing`. Connecting and
 * ending take their turn in the one `turns` queue, while a disconnect takes effect at once. The
 * parts report changes through `changed`, which updates the windows and then the caller.
 */
import { createTurns } from "@orvane/forgebay-core/create-turns";
import type { PlatformPowerMonitor } from "../../platform/system.ts";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { AlwaysAllowKey, ComputerAccessSettingsState } from "../computer-access-settings-state.ts";
import { type ComputerAccessExecutor, readLoginShell } from "../executor/create-computer-access-executor.ts";
import type { ComputerAccessFiles } from "../files/create-computer-access-files.ts";
import type { DesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import type { DesktopComputerAccessState } from "../stores/create-desktop-computer-access-state.ts";
import type { ComputerAccessWindows } from "../windows/create-computer-access-windows.ts";
import type { ComputerAccessNotifications } from "./computer-access-notifications.ts";
import { createAccessSwitch } from "./create-access-switch.ts";
import { createAlwaysAllow } from "./create-always-allow.ts";
import { type ComputerAccessViewer, createBackendCalls } from "./create-backend-calls.ts";
import { type ComputerAccessSession, createConnection } from "./create-connection.ts";
import { createPhonePairing } from "./create-phone-pairing.ts";
import { createRequestDecisions } from "./create-request-decisions.ts";
import { createRequestRuns } from "./create-request-runs.ts";
import { createRunningRequests } from "./create-running-requests.ts";
import { readSystemComputerName } from "./read-system-computer-name.ts";
import type { FetchImpl } from "./upload-output.ts";

export interface DesktopComputerAccessServiceDeps {
  allowlist: DesktopComputerAccessAllowlist;
  bounceDock?(): void;
  controlPlane: Pick<DesktopControlPlaneClient, "callComputerAccess" | "subscribeComputerRequests">;
  executor: ComputerAccessExecutor;
  fetchImpl?: FetchImpl;
  files: ComputerAccessFiles;
  getAppVersion?(): string;
  log?(message: string): void;
  notifications: ComputerAccessNotifications;
  now?(): number;
  /** Called after every change of what people can see. */
  onChange?(): void;
  openThread?(thread: { alias: string; clientThreadId: string }): void;
  platform?: NodeJS.Platform;
  powerMonitor: Pick<PlatformPowerMonitor, "getSystemIdleState" | "on">;
  readComputerName?(): Promise<string>;
  shell?: string;
  state: DesktopComputerAccessState;
  windows: ComputerAccessWindows;
}

export interface ComputerAccessMenuState {
  status: ComputerAccessSettingsState["status"];
  /** Requests that wait for the person. */
  pendingCount: number;
  running: { requestId: string; label: string }[];
}

/**
 * Lets agents ask to run commands and copy files here, and lets the person decide. Pages may read the state and
 * restrict the access; only the person can extend it, in the client's own windows and menus.
 */
export function createDesktopComputerAccessService({
  allowlist,
  bounceDock = () => {},
  controlPlane,
  executor,
  fetchImpl = fetch,
  files,
  getAppVersion = () => "",
  log = () => {},
  notifications,
  now = Date.now,
  onChange = () => {},
  openThread = () => {},
  platform = process.platform,
  powerMonitor,
  readComputerName = () => readSystemComputerName(platform),
  shell = readLoginShell(),
  state,
  windows,
}: DesktopComputerAccessServiceDeps) {
  // The connection and the access switch hold this same object, so its fields are changed in
  // place.
  const session: ComputerAccessSession = { status: "off", viewer: null, movedTo: null, phone: null };
  // Read at each call: a reconnect clears the viewer, and a later lookup may bring another
  // account.
  const getViewer = () => session.viewer;
  const openRequestThread = ({ clientThreadId, display }: ComputerAccessRequest) =>
    openThread({ alias: display.forgebayName, clientThreadId });
  const turns = createTurns();
  const backend = createBackendCalls({ controlPlane, log, state });
  const running = createRunningRequests({ notifications, onChange: changed, openThread: openRequestThread });
  const runs = createRequestRuns({
    backend,
    executor,
    fetchImpl,
    files,
    notifications,
    openThread: openRequestThread,
    running,
  });
  // `changed` reads `decisions`, so a call made before this assignment finishes would end only as
  // a logged `change_failed`.
  const decisions = createRequestDecisions({
    alwaysAllow: createAlwaysAllow({ allowlist, backend, getViewer, now }),
    backend,
    bounceDock,
    files,
    findPairedPhone,
    getViewer,
    notifications,
    onChange: changed,
    powerMonitor,
    runs,
    windows,
  });
  // Pairing asks this after the person has answered, so a yes that comes once access is paused or
  // moved pairs nothing.
  const isOn = () => session.status === "on";
  const pairing = createPhonePairing({ allowlist, backend, getViewer, isOn, now, onChange: changed, windows });
  const connection = createConnection({
    allowlist,
    backend,
    controlPlane,
    decisions,
    onChange: changed,
    pairing,
    session,
    state,
    turns,
  });
  // While the screen is locked, requests may wait for the phone alone. Unlocking brings up their
  // cards here, if they are still listed.
  powerMonitor.on("unlock-screen", decisions.followUnlock);

  return {
    ...createAccessSwitch({
      allowlist,
      backend,
      connection,
      decisions,
      // There are two values only: every platform other than `darwin` is reported as `linux`.
      describeComputer: () => ({
        platform: platform === "darwin" ? "darwin" : "linux",
        shell,
        appVersion: getAppVersion(),
      }),
      findViewer,
      onChange: changed,
      readComputerName,
      session,
      state,
      turns,
      windows,
    }),

    start: () => turns.take(connection.connect),

    /** Connects again, as the account that is now signed in. */
    async reconnect(): Promise<void> {
      running.stopCopies();
      // Done outside the queue, so updates for the previous account stop counting even while
      // another step still holds the turn.
      connection.disconnect();
      // Must come before `connect`: a paused computer reuses a viewer that is still set, and so
      // would keep the previous account.
      session.viewer = null;
      await turns.take(connection.connect);
    },

    /** For when the client quits: also stops running requests. */
    stop(): void {
      // A `connect` that is still queued does nothing after this. Closing leaves running requests
      // alone, hence the separate call below.
      connection.close();
      running.stopAll();
    },

    stopRequest: running.stop,

    // `pendingCount` includes the open card: with one card open and two requests queued it is 3,
    // while the windows are told 2.
    getMenuState: (): ComputerAccessMenuState => ({
      status: session.status,
      pendingCount: decisions.countPending(),
      running: running.list(),
    }),

    async getAlwaysAllowCount(): Promise<number> {
      const { viewer } = session;
      // Doesn't look the account up, so the count is 0 until a connect has found the viewer.
      return viewer ? (await allowlist.listForUser(viewer.userId, now())).alwaysAllow.length : 0;
    },

    async getSettingsState(): Promise<ComputerAccessSettingsState> {
      const { enabledEmail, enabledUserId, paused } = await state.get();
      // Asks the service instead of reading `session.viewer`, which stays null while access is
      // off. A failed lookup also gives null, and the lists are then empty.
      const viewer = await findViewer();
      const lists = viewer && (await allowlist.listForUser(viewer.userId, now()));
      // An unknown viewer doesn't count as another account, so being offline shows no mismatch.
      const isOther = viewer !== null && viewer.userId !== enabledUserId;
      // Read after the awaits above, so that the status is the current one.
      const { movedTo, phone, status } = session;
      // The order of the status checks matters: if access was turned on for user A, is paused, and
      // user B is signed in, the result is `account_mismatch`, not `paused`. The phone's name
      // appears only if this computer's own list holds the same pairing id that the service
      // reports.
      return {
        available: viewer?.computerAccessAvailable ?? false,
        status: !enabledUserId ? "off" : isOther ? "account_mismatch" : paused ? "paused" : status,
        email: enabledEmail ?? viewer?.email ?? null,
        accountEmail: viewer?.email ?? null,
        movedTo,
        phone: phone && lists?.phonePairingId === phone.pairingId ? { name: phone.name } : null,
        alwaysAllow: (lists?.alwaysAllow ?? []).map(({ endsAt, id, name, scope, templateBox }) => ({
          scope,
          id,
          name,
          templateBox,
          endsAt,
        })),
        listsReset: lists?.wasReset ?? false,
      };
    },

    async removeAlwaysAllow({ id, scope }: AlwaysAllowKey): Promise<void> {
      // The session has no viewer while access is off, but permissions can be removed then, too.
      const viewer = getViewer() ?? (await findViewer());
      if (!viewer) return;
      // Removed here first, so the permission is gone at this computer even if the service can't
      // be reached.
      await allowlist.removeAlwaysAllow({ userId: viewer.userId, scope, id });
      // A failed call is logged and not thrown, so `changed` still runs.
      await backend.tell("setSetting", { scope, id, choice: "ask" });
      changed();
    },

    async turnOffPhoneApproval(): Promise<void> {
      const viewer = getViewer() ?? (await findViewer());
      if (!viewer) return;
      // From here on, the phone's approvals no longer count, whatever the service says.
      await allowlist.clearPairedPhone();
      await backend.tell("turnOffPhoneApproval");
      changed();
    },
  };

  // Catches errors because callers are in the middle of their own steps. If this threw just after
  // the approval queue had marked a card as open, the mark would stay and no further card would
  // open.
  function changed(): void {
    try {
      windows.setQueuedCount(decisions.countWaiting());
      onChange();
    } catch (error) {
      backend.logEvent("change_failed", { error });
    }
  }

  async function findViewer(): Promise<ComputerAccessViewer | null> {
    // Callers can't tell a failed lookup from nobody being signed in; both give null.
    return backend.lookUpViewer().catch(() => null);
  }

  /** The pairing id of the phone that was allowed at this computer, if the account still has that phone. */
  async function findPairedPhone(): Promise<string | null> {
    // Both sides must agree: if this computer stored pairing "p1" and the service now reports
    // "p2", or no phone, the result is null and phone approvals are ignored.
    const pairingId = session.viewer && (await allowlist.pairedPhoneFor(session.viewer.userId));
    return pairingId && pairingId === session.phone?.pairingId ? pairingId : null;
  }
}
