import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import { type BootPagePhase, computeMainWindowRetryDelayMs } from "../boot-window/boot-page.ts";
import { describeLoadFailure, isAbortedLoad } from "../foundation/describe-load-failure.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import type { RendererHealthCheck } from "./renderer-health-check.ts";
import { LONGEST_PROBE_MS, type StartUrlProbe } from "./start-url-probe.ts";
import { isWindowLoadingMainFrame } from "./window-queries.ts";

const STANDSTILL_MS = 1_000;
const FIRST_PROBE_MS = 1_500;
/** How long the boot page may take, a file of the client's own, in place of a load that hasn't ended. */
const TAKEOVER_MS = 5_000;

/** Brings the web application into the main window, behind the boot page, for as long as that takes. */
export interface MainWindowLoad {
  /** Starts over: boot page, probe, load. Ends after the first attempt. */
  begin(): Promise<void>;
  /** Loads over whatever the window shows, without the boot page. */
  loadStartUrl(): Promise<void>;
  /** Counts the load of the start URL as failed; false when the client has none on its way. */
  refuseStartUrlLoad(reason: string): boolean;
  /** Takes a broken page off the screen and tries again later. */
  recover(reason: string): void;
  /** Another document is on its way, whoever asked for it. */
  noteNavigation(): void;
  /** Nothing loads any more, whoever asked for it. */
  noteStandstill(): void;
  cancelRetry(): void;
  /** Forgets failures and retries: the page is there, or its window is gone. */
  reset(): void;
}

export function createMainWindowLoad({
  buildBootPageUrl,
  healthCheck,
  probeUrl,
  resolveStartUrl,
  showsStopgap,
  state,
}: {
  buildBootPageUrl(page: { phase: BootPagePhase; failureCount: number; nextRetryDelayMs: number }): string;
  healthCheck: Pick<RendererHealthCheck, "stop">;
  probeUrl: StartUrlProbe;
  resolveStartUrl(): string;
  /** The boot page, or the page in place of a document that failed: the user can do nothing with either. */
  showsStopgap(): boolean;
  state: MainWindowState;
}): MainWindowLoad {
  let failureCount = 0;
  let retryTimer: NodeJS.Timeout | undefined;
  let standstillTimer: NodeJS.Timeout | undefined;
  let isRecovering = false;
  let startUrlLoad: { refusal: string | null } | null = null;
  // An attempt that waits for a page or a probe ends quietly when this has moved on.
  let generation = 0;
  let probingGeneration: number | null = null;

  return {
    begin,
    loadStartUrl,
    refuseStartUrlLoad(reason) {
      if (startUrlLoad) startUrlLoad.refusal = reason;
      return startUrlLoad !== null;
    },
    recover,
    noteNavigation,
    noteStandstill,
    cancelRetry,
    reset() {
      cancelRetry();
      noteNavigation();
      failureCount = 0;
      // The rest of the document may never arrive, and is nobody's concern.
      startUrlLoad = null;
    },
  };

  async function begin(): Promise<void> {
    cancelRetry();
    noteNavigation();
    const current = generation;
    const replacedPage = isWindowLoadingMainFrame(state.window) ? state.window?.webContents : null;
    const bootPage = showBootPage("connecting", 0);
    // A page that hangs never lets its reload in, and every later load waits behind that one. The recovery from the end
    // of its process takes over from here.
    if (replacedPage && (await within(bootPage, TAKEOVER_MS)) === TIMED_OUT && current === generation) {
      console.warn(LOG_TAG, "main window page holds back the boot page");
      replacedPage.forcefullyCrashRenderer();
    }
    // It only tells people what they wait for.
    await within(bootPage, TAKEOVER_MS);
    if (current === generation) await attempt();
  }

  async function attempt(): Promise<void> {
    if (!getUsableMainWindow(state)) return;
    const current = generation;
    probingGeneration = current;
    // A network that has just come back answers a new request sooner than an old one; a busy service needs its time.
    const patienceMs = Math.min(FIRST_PROBE_MS * 2 ** failureCount, LONGEST_PROBE_MS);
    const { ok, detail } = await probeUrl(resolveStartUrl(), patienceMs);
    if (current !== generation) return;
    probingGeneration = null;
    if (ok) await loadStartUrl();
    else scheduleRetry(detail);
  }

  async function loadStartUrl(): Promise<void> {
    const window = getUsableMainWindow(state);
    if (!window) return;
    // An attempt under way, or still to come, would load over the page that someone asks for now.
    cancelRetry();
    const url = resolveStartUrl();
    const load: NonNullable<typeof startUrlLoad> = { refusal: null };
    startUrlLoad = load;
    try {
      await open(window, url);
      console.info(LOG_TAG, "main window document loaded", { url: describeBlockedDesktopUrl(url), status: "ok" });
    } catch (error) {
      // An aborted load has been replaced by another navigation, unless the client itself stopped it.
      const reason = load.refusal ?? (isAbortedLoad(error) ? null : describeLoadFailure(error) || "unknown load error");
      // The failure of an older load may come only now.
      if (reason && startUrlLoad === load && window === getUsableMainWindow(state)) scheduleRetry(reason);
    } finally {
      if (startUrlLoad === load) startUrlLoad = null;
    }
  }

  function open(window: PlatformWindow, url: string): Promise<void> {
    state.nextUrl = url;
    return window.loadURL(url);
  }

  function scheduleRetry(reason: string): void {
    if (retryTimer || !getUsableMainWindow(state)) return;
    retryBehindBootPage("retrying", "main window load failed", { error: reason });
  }

  function recover(reason: string): void {
    if (isRecovering || !getUsableMainWindow(state)) return;
    // A retry that was armed for the broken page would load over the recovered one.
    cancelRetry();
    isRecovering = true;
    healthCheck.stop();
    retryBehindBootPage("recovering", "renderer health recovery triggered", { reason });
  }

  function retryBehindBootPage(phase: BootPagePhase, event: string, cause: object): void {
    failureCount += 1;
    const nextRetryDelayMs = computeMainWindowRetryDelayMs(failureCount);
    const url = describeBlockedDesktopUrl(resolveStartUrl());
    console.warn(LOG_TAG, event, { url, attempt: failureCount, nextRetryDelayMs, ...cause });
    void showBootPage(phase, nextRetryDelayMs);
    retryTimer = setTimeout(() => {
      retryTimer = undefined;
      isRecovering = false;
      void attempt();
    }, nextRetryDelayMs).unref();
  }

  function noteNavigation(): void {
    isRecovering = false;
    healthCheck.stop();
  }

  /** A script can go back to the boot page, and a start url can answer with nothing to show. */
  function noteStandstill(): void {
    clearTimeout(standstillTimer);
    standstillTimer = setTimeout(() => {
      const isUnderWay = startUrlLoad !== null || probingGeneration === generation;
      if (isUnderWay || isWindowLoadingMainFrame(state.window) || !showsStopgap()) return;
      scheduleRetry("the load has come to nothing");
    }, STANDSTILL_MS).unref();
  }

  function cancelRetry(): void {
    clearTimeout(standstillTimer);
    clearTimeout(retryTimer);
    retryTimer = undefined;
    generation += 1;
  }

  async function showBootPage(phase: BootPagePhase, nextRetryDelayMs: number): Promise<void> {
    const window = getUsableMainWindow(state);
    if (!window) return;
    try {
      await open(window, buildBootPageUrl({ phase, failureCount, nextRetryDelayMs }));
    } catch (error) {
      if (!isAbortedLoad(error))
        console.warn(LOG_TAG, "failed to load boot page", { error: describeLoadFailure(error) });
    }
  }
}
