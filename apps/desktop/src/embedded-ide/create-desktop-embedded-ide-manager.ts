/*
 * Keeps at most one IDE open and reports its state through `onStateChange`. A request first calls
 * `begin`, which takes effect at once and raises `latestRequest`; its slow part then waits in
 * `turns`, where it compares its own number and stops if a newer one exists. `publish` derives the
 * state from `ide`, `pendingTarget`, `mode` and `occlusions`, and `tell` stores and sends it. A
 * parked IDE stays open but hidden until it is shown again or a timer disposes of it.
 */
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type {
  DesktopEmbeddedIdeOcclusion,
  DesktopEmbeddedIdeState,
  DesktopEmbeddedIdeTarget,
} from "../bridge/contract/embedded-ide.ts";
import { listenToEach, type Rectangle } from "../platform/events.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { clampBoundsToWindow } from "./clamp-bounds-to-window.ts";
import {
  createDesktopEmbeddedIdeGateway,
  DesktopEmbeddedIdeGatewayError,
} from "./gateway/create-desktop-embedded-ide-gateway.ts";
import { hashTarget, type Ide, type IdeOptions, openIde } from "./open-ide.ts";

/** How long a parked IDE, which is only hidden, stays open. */
export const DESKTOP_EMBEDDED_IDE_PARK_DURATION_MS = 5 * 60 * 1000;

export interface DesktopEmbeddedIdeManagerOptions
  extends Pick<
      IdeOptions,
      "dialog" | "gatewayPort" | "openProxySocket" | "openValidatedExternalUrl" | "session" | "WebContentsView"
    >,
    Partial<Pick<IdeOptions, "allowDevTools" | "createGateway" | "log" | "runtimeDirectory">> {
  getMainWindow(): PlatformWindow | null;
  onStateChange?: (state: DesktopEmbeddedIdeState) => void;
}

const CLOSED: DesktopEmbeddedIdeState = {
  errorCode: null,
  occluded: false,
  phase: "closed",
  target: null,
  visible: false,
};

/**
 * Shows a machine's web IDE in the main window, one at a time. Requests run one after another; the latest one wins, and
 * earlier ones stop.
 */
export function createDesktopEmbeddedIdeManager({
  allowDevTools = false,
  createGateway = createDesktopEmbeddedIdeGateway,
  getMainWindow,
  log = () => {},
  onStateChange = () => {},
  runtimeDirectory,
  ...surroundings
}: DesktopEmbeddedIdeManagerOptions) {
  const turns = createTurns();
  /** The ids, given by the page, of everything that now covers the IDE. */
  const occlusions = new Set<string>();
  // The windows that already have listeners, so that `follow` adds them once per window. Being
  // weak, the set doesn't keep a closed window in memory.
  const hosts = new WeakSet<PlatformWindow>();
  let ide: Ide | null = null;
  /** The target of an IDE that is being opened, or could not be opened. */
  let pendingTarget: DesktopEmbeddedIdeTarget | null = null;
  // Changes when a request is made, not when its turn comes, so it can be "active" while `ide` is
  // still null.
  let mode: "active" | "closed" | "parked" = "closed";
  let latestRequest = 0;
  let parkTimer: NodeJS.Timeout | undefined;
  let isDisposed = false;
  let state = CLOSED;

  return {
    isAvailable: () => !isDisposed,
    ownsWebContents: (contents: PlatformWebContents) => ide?.view.isPage(contents) === true,
    getState,
    async show({ bounds, target }: { bounds: Rectangle; target: DesktopEmbeddedIdeTarget }) {
      assertUsable();
      // Runs outside the turn, so that an opening that is already under way finds itself outdated
      // at once.
      const request = begin("active");
      pendingTarget = target;
      // Another target's IDE disappears now, although it is closed only in this request's turn.
      if (ide && !isFor(ide, target)) ide.view.setVisible(false);
      return turns.take(() => open(request, target, bounds));
    },
    // Without an IDE the bounds are dropped, not stored. With one the state is published again,
    // since `isVisible` also asks whether the view has room.
    setBounds(bounds: Rectangle): DesktopEmbeddedIdeState {
      if (!ide) return getState();
      ide.view.setBounds(clampBoundsToWindow(bounds, ide.window));
      return publish();
    },
    // Covers are told apart by id: after "menu" and "dialog" are added, removing "menu" still
    // leaves the IDE hidden. An id may come before the IDE is open and then applies to it; parking
    // and disposing forget them all.
    setOcclusion({ id, occluded }: DesktopEmbeddedIdeOcclusion): DesktopEmbeddedIdeState {
      if (occluded) occlusions.add(id);
      else occlusions.delete(id);
      return publish();
    },
    focus(): boolean {
      if (!ide || !isVisible(ide)) return false;
      ide.view.focus();
      return true;
    },
    reload({ ignoreCache = false } = {}): boolean {
      if (!ide?.view.isAlive()) return false;
      ide.view.reload({ ignoreCache });
      return true;
    },
    async park(): Promise<DesktopEmbeddedIdeState> {
      if (isDisposed) return getState();
      const request = begin("parked");
      return turns.take(() => {
        if (request !== latestRequest) return getState();
        if (!ide) return close(request);
        // Started in the turn, when it is certain that there is an IDE to park; the next `begin`
        // clears it. Because of `unref`, it doesn't keep the process running.
        parkTimer = setTimeout(dispose, DESKTOP_EMBEDDED_IDE_PARK_DURATION_MS).unref();
        return publish();
      });
    },
    dispose,
    async prepareForQuit(): Promise<void> {
      if (isDisposed) return;
      // Set before anything is awaited, so that openings still in the queue fail in
      // `assertUsable`.
      isDisposed = true;
      await dispose();
    },
  };

  function assertUsable(): void {
    if (isDisposed) throw new Error("Embedded IDE manager is disposed.");
  }

  function getState(): DesktopEmbeddedIdeState {
    return structuredClone(state);
  }

  /** Cancels all earlier requests at once. */
  function begin(nextMode: typeof mode): number {
    mode = nextMode;
    clearTimeout(parkTimer);
    if (mode !== "active") {
      pendingTarget = null;
      occlusions.clear();
      ide?.view.setVisible(false);
    }
    return ++latestRequest;
  }

  async function open(
    request: number,
    target: DesktopEmbeddedIdeTarget,
    bounds: Rectangle,
  ): Promise<DesktopEmbeddedIdeState> {
    assertUsable();
    const isWanted = () => request === latestRequest;
    if (!isWanted()) return getState();
    const window = getMainWindow();
    if (!window || window.isDestroyed()) throw new Error("Embedded IDE requires the main desktop window.");
    follow(window);
    // The same target keeps its view, and with it the loaded page, unless the view is spent. One
    // in the error phase is loaded again.
    if (ide && !ide.view.isSpent() && isFor(ide, target)) {
      pendingTarget = null;
      ide.view.setBounds(clampBoundsToWindow(bounds, window));
      if (ide.view.getPhase() === "error") ide.view.reload({ ignoreCache: false });
      return publish();
    }
    await closeIde();
    // Closing took time, in which a newer request may have come.
    if (!isWanted()) return getState();
    tell({ ...CLOSED, phase: "connecting", target });
    try {
      const options = { ...surroundings, allowDevTools, bounds, createGateway, log, runtimeDirectory, target, window };
      ide = await openIde({ ...options, isWanted, onChange: publish });
    } catch (error) {
      log("gateway", { error: errorMessage(error), status: "failed" });
      if (!isWanted()) return getState();
      const errorCode = error instanceof DesktopEmbeddedIdeGatewayError ? error.code : "gateway_failed";
      // `pendingTarget` stays set here, so that a later `publish` repeats this error instead of
      // reporting "closed".
      return tell({ ...CLOSED, errorCode, phase: "error", target });
    }
    if (!ide) return getState();
    pendingTarget = null;
    return publish();
  }

  async function dispose(): Promise<DesktopEmbeddedIdeState> {
    const request = begin("closed");
    return turns.take(() => close(request));
  }

  async function close(request: number): Promise<DesktopEmbeddedIdeState> {
    if (request !== latestRequest) return getState();
    mode = "closed";
    // Not awaited yet: `closeIde` sets `ide` to null before it first waits, so the closed state
    // can already be told.
    const closing = closeIde();
    // The page needn't wait until the tunnels are closed.
    if (state.phase !== "closed") tell(CLOSED);
    await closing;
    return getState();
  }

  async function closeIde(): Promise<void> {
    const closing = ide?.close();
    ide = null;
    await closing;
  }

  /** Closes the IDE when the page that asked for it is gone, or the window is closed. */
  function follow(window: PlatformWindow): void {
    if (hosts.has(window)) return;
    hosts.add(window);
    const { webContents: host } = window;
    const lose = () => void ((ide || pendingTarget) && dispose());
    listenToEach(window, ["hide", "minimize", "show", "restore"], () => ide && publish());
    window.on("closed", lose);
    host.on("destroyed", lose);
    host.on("render-process-gone", lose);
    host.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      // While the IDE opens, only a new document closes it. Later, a change of the URL within the document does, too.
      if (isMainFrame && (ide || !isSameDocument)) lose();
    });
  }

  function isVisible({ view, window }: Ide): boolean {
    if (mode !== "active" || view.getPhase() !== "ready" || occlusions.size > 0 || !view.hasRoom()) return false;
    return !window.isDestroyed() && window.isVisible() && !window.isMinimized();
  }

  // Without an IDE, the last state for the pending target stands, be it "connecting" or "error".
  // With one, the view is shown or hidden to match: in active mode, a ready view with one cover
  // gives phase "occluded" and `visible` false, while a view in "error" keeps that phase and
  // `occluded` is true. "parked" outranks them all.
  function publish(): DesktopEmbeddedIdeState {
    if (!ide && pendingTarget) {
      return tell(isFor(state, pendingTarget) ? state : { ...CLOSED, phase: "connecting", target: pendingTarget });
    }
    if (!ide) return tell(CLOSED);
    const { target, view } = ide;
    const visible = isVisible(ide);
    view.setVisible(visible);
    const occluded = mode === "active" && occlusions.size > 0;
    const phase = occluded && view.getPhase() === "ready" ? "occluded" : view.getPhase();
    const errorCode = view.getErrorCode();
    return tell({ errorCode, occluded, phase: mode === "parked" ? "parked" : phase, target, visible });
  }

  // The state is stored before the callback runs, so a listener that asks for it gets the new one.
  // Clones go out, so that no receiver can change `state` or the shared `CLOSED`.
  function tell(next: DesktopEmbeddedIdeState): DesktopEmbeddedIdeState {
    state = next;
    onStateChange(getState());
    return getState();
  }
}

/**
 * Compares hashes, not object identity, since targets also arrive as separate objects. A null
 * target matches nothing.
 */
function isFor({ target }: Pick<DesktopEmbeddedIdeState, "target">, other: DesktopEmbeddedIdeTarget): boolean {
  return target !== null && hashTarget(target) === hashTarget(other);
}
