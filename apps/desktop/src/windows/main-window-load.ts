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
/** How long the boot page, a local file, may take to appear in place of a page that is still loading. */
const TAKEOVER_MS = 5_000;

/** Loads the web application into the main window and retries until it is there. The boot page is shown meanwhile. */
export interface MainWindowLoad {
  /** Starts over: boot page, probe, load. Resolves after the first attempt. */
  begin(): Promise<void>;
  /** Loads over whatever the window shows, without the boot page. */
  loadStartUrl(): Promise<void>;
  /** Counts the current load of the start URL as failed, so that it's retried. False if there is no such load. */
  refuseStartUrlLoad(reason: string): boolean;
  /** Takes a broken page off the screen and tries again later. */
  recover(reason: string): void;
  /** Call when a navigation to another document starts, whether the client, the page or the user asked for it. */
  noteNavigation(): void;
  /** Call when the page has stopped loading. */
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
  /** Whether the window shows only the boot page, or an error page in place of the web application. */
  showsStopgap(): boolean;
  state: MainWindowState;
}): MainWindowLoad {
  let failureCount = 0;
  let retryTimer: NodeJS.Timeout | undefined;
  let standstillTimer: NodeJS.Timeout | undefined;
  let isRecovering = false;
  let startUrlLoad: { refusal: string | null } | null = null;
  // Increased to cancel attempts: one that waits for a page or a probe then ends quietly.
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
      // Doesn't wait for the load to end: the rest of a document that is already shown may never arrive.
      startUrlLoad = null;
    },
  };

  async function begin(): Promise<void> {
    cancelRetry();
    noteNavigation();
    const current = generation;
    const replacedPage = isWindowLoadingMainFrame(state.window) ? state.window?.webContents : null;
    const bootPage = showBootPage("connecting", 0);
    // A page that hangs blocks its own reload, and later loads wait for the reload. So kill the page's process: the
    // recovery from the crash takes over from here.
    if (replacedPage && (await within(bootPage, TAKEOVER_MS)) === TIMED_OUT && current === generation) {
      console.warn(LOG_TAG, "main window page holds back the boot page");
      replacedPage.forcefullyCrashRenderer();
    }
    // The boot page only tells people what they wait for, so go on without it if it takes longer.
    await within(bootPage, TAKEOVER_MS);
    if (current === generation) await attempt();
  }

  async function attempt(): Promise<void> {
    if (!getUsableMainWindow(state)) return;
    const current = generation;
    probingGeneration = current;
    // Short at first: a network that has just come back answers a new request sooner than an old one. Longer after each
    // failure, for a busy service.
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
    // A running probe or a scheduled retry would later load over this page.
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
      // Ignores an older load, whose failure may come only now.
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

  /**
   * Tries again if only the boot page or an error page is left: a script can go back to the boot page, and the start
   * URL can answer with nothing to show, say a download.
   */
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
