import type { Turns } from "@orvane/forgebay-core/create-turns";
import { runAll } from "@orvane/forgebay-core/run-all";
import type { ComputerAccessConsent } from "../computer-access-settings-state.ts";
import type { DesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import type { DesktopComputerAccessState } from "../stores/create-desktop-computer-access-state.ts";
import type { ComputerAccessWindows } from "../windows/create-computer-access-windows.ts";
import type { BackendCalls, ComputerAccessViewer } from "./create-backend-calls.ts";
import type { ComputerAccessSession, createConnection } from "./create-connection.ts";
import type { RequestDecisions } from "./create-request-decisions.ts";

export interface AccessSwitchDeps {
  allowlist: Pick<DesktopComputerAccessAllowlist, "clear">;
  backend: BackendCalls;
  connection: ReturnType<typeof createConnection>;
  decisions: Pick<RequestDecisions, "takeListed">;
  /** Details about this computer for the service. */
  describeComputer(): { appVersion: string; platform: "darwin" | "linux"; shell: string };
  /** Null when nobody is signed in, or the account can't be looked up. */
  findViewer(): Promise<ComputerAccessViewer | null>;
  onChange(): void;
  readComputerName(): Promise<string>;
  session: ComputerAccessSession;
  state: DesktopComputerAccessState;
  /** Runs one change after the other: a turn-off that is still telling the service must not undo a later turn-on. */
  turns: Turns;
  windows: Pick<ComputerAccessWindows, "confirmEnable" | "confirmResume">;
}

/** Turns computer access on and off. Turning off and pausing take effect at once; the service is told afterwards. */
export function createAccessSwitch(deps: AccessSwitchDeps) {
  const { allowlist, backend, connection, decisions, describeComputer, findViewer, onChange } = deps;
  const { readComputerName, session, state, turns, windows } = deps;
  return { requestEnable: shareRun(requestEnable), confirmResume: shareRun(confirmResume), setPaused, turnOff };

  async function requestEnable(): Promise<ComputerAccessConsent> {
    const viewer = await findViewer();
    if (!viewer?.computerAccessAvailable) return { ok: false, reason: "not_available" };
    const name = await readComputerName();
    const isConfirmed = await windows.confirmEnable({ email: viewer.email ?? "", computerName: name });
    if (!isConfirmed) return { ok: false, reason: "cancelled" };
    return turns.take(async () => {
      // Another account may be signed in by now, but the person agreed only for the one that the window named.
      if ((await findViewer())?.userId !== viewer.userId) return { ok: false, reason: "cancelled" };
      await backend.call("register", { name, ...describeComputer() });
      await state.enable({ userId: viewer.userId, email: viewer.email });
      session.movedTo = null;
      await connection.connect();
      return { ok: true };
    });
  }

  async function turnOff(): Promise<void> {
    let requestIds: string[] = [];
    let userId: string | null = null;
    let forgetting = Promise.resolve();
    await connection.end(async () => {
      userId = (await state.get()).enabledUserId;
      // Clears the permissions first, so that they don't outlast the access if the client is killed in between.
      forgetting = runAll(allowlist.clear, state.disable);
      await forgetting.catch(() => {});
      session.status = "off";
      session.movedTo = null;
      requestIds = decisions.takeListed();
      onChange();
    });
    // Tells the service last, since it may be slow: computer access is off already, whatever happens.
    await turns.take(async () => {
      const isOnAgain = session.status !== "off";
      // If another account is signed in by now, these calls would affect that account.
      if (isOnAgain || !userId || (await findViewer())?.userId !== userId) return;
      for (const requestId of requestIds) await backend.tell("deny", { requestId, reason: "denied" });
      await backend.tell("forget");
    });
    await forgetting;
  }

  function setPaused(paused: boolean): Promise<void> {
    return connection.end(async () => {
      if (!(await state.get()).enabledUserId) return;
      if (paused) {
        session.status = "paused";
        onChange();
      }
      await state.setPaused(paused);
      // `connect` also tells the service about a pause, so that agents don't wait for a paused computer.
      await connection.connect();
    });
  }

  async function confirmResume(): Promise<ComputerAccessConsent> {
    // A pause also counts when it couldn't be saved.
    if (session.status !== "paused" && !(await state.get()).paused) return { ok: true };
    if (!(await windows.confirmResume())) return { ok: false, reason: "cancelled" };
    await setPaused(false);
    return { ok: true };
  }
}

/** Calls made during a run share its result: a page may ask again while the window is still open. */
function shareRun<Result>(run: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | null = null;
  return () => {
    running ??= run().finally(() => {
      running = null;
    });
    return running;
  };
}
