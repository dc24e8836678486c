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
  /** Tells the service about this computer. */
  describeComputer(): { appVersion: string; platform: "darwin" | "linux"; shell: string };
  /** Null when nobody is signed in, or nobody can say who. */
  findViewer(): Promise<ComputerAccessViewer | null>;
  onChange(): void;
  readComputerName(): Promise<string>;
  session: ComputerAccessSession;
  state: DesktopComputerAccessState;
  /** One change after the other: a turn-off that still tells the service must not end what was turned on since. */
  turns: Turns;
  windows: Pick<ComputerAccessWindows, "confirmEnable" | "confirmResume">;
}

/** Turns computer access on and off. Whatever ends it does so at once, and the service hears of it afterwards. */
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
      // The person has agreed for the account that the window named.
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
      // In this order, permissions never outlast the access that they are for.
      forgetting = runAll(allowlist.clear, state.disable);
      await forgetting.catch(() => {});
      session.status = "off";
      session.movedTo = null;
      requestIds = decisions.takeListed();
      onChange();
    });
    // Later, since the service may take its time: by then this is off, whatever happens.
    await turns.take(async () => {
      const isOnAgain = session.status !== "off";
      // For another account the service would do it there.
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
      // Tells the service as well: agents needn't wait for a paused computer.
      await connection.connect();
    });
  }

  async function confirmResume(): Promise<ComputerAccessConsent> {
    // A pause that couldn't be stored holds all the same.
    if (session.status !== "paused" && !(await state.get()).paused) return { ok: true };
    if (!(await windows.confirmResume())) return { ok: false, reason: "cancelled" };
    await setPaused(false);
    return { ok: true };
  }
}

/** A page may ask many times for the window that is already open. */
function shareRun<Result>(run: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | null = null;
  return () => {
    running ??= run().finally(() => {
      running = null;
    });
    return running;
  };
}
