/*
 * Builds the app object that the client uses, together with the handles through which the shell
 * drives it. Both work on state in one closure: the current name, readiness, queued relaunches and
 * the listeners to pass on. Quitting runs through the lifecycle, which ends by calling endProcess
 * here.
 */
import type { EventEmitter } from "node:events";
import type { Server } from "node:net";
import type { PlatformApp } from "../../../../apps/desktop/src/platform/app.ts";
import type { AppManifest } from "../app-manifest.ts";
import { createCancellableEvent } from "../cancellable-event.ts";
import type { LaunchArguments } from "../launch-arguments.ts";
import { findAddress } from "../live-view/address-note.ts";
import { print } from "../print.ts";
import { createAppPaths } from "./app-paths.ts";
import { createCommandLine } from "./command-line.ts";
import { createInstanceLock } from "./instance-lock.ts";
import { createLifecycle, type LifecycleDeps } from "./lifecycle.ts";
import { type Relaunch, relaunch } from "./relaunch.ts";

export interface AppDeps extends Pick<LifecycleDeps, "windows"> {
  events: EventEmitter;
  manifest: AppManifest;
  launch: LaunchArguments;
  /** Also opens Chromium's debugging protocol at this port. */
  openDebuggingPort(port: number): unknown;
  closeBrowser(): Promise<void>;
}

/** Electron's `app`, and what the system does to it. */
export function createApp({ events, manifest, launch, windows, openDebuggingPort, closeBrowser }: AppDeps) {
  const ready = Promise.withResolvers<void>();
  const protocols = new Set<string>();
  const relaunches: Relaunch[] = [];
  let heirlooms: Server[] = [];
  let name = manifest.name;
  let badgeCount = 0;
  let isReady = false;

  // The callback hears only of switches appended later, not of those already in launch.args.
  const commandLine = createCommandLine(launch.args, (option, value) => {
    if (option === "remote-debugging-port") openDebuggingPort(Number(value));
  });
  // The name is looked up at each call, so setName still changes the paths. The user-data-dir
  // switch is read just once, here: appending it later has no effect on them.
  const getPath = createAppPaths({ appName: () => name, userDataDir: commandLine.getSwitchValue("user-data-dir") });
  const lock = createInstanceLock(
    () => getPath("userData"),
    // Electron holds this event back until the app is ready.
    ({ argv, workingDirectory, data }) =>
      void ready.promise.then(() => events.emit("second-instance", {}, argv, workingDirectory, data)),
  );
  const lifecycle = createLifecycle({
    events,
    windows,
    isReady: () => isReady,
    async endProcess(exitCode) {
      // The order matters: the browser closes and the lock is released before a successor starts,
      // so that it doesn't find them still in use. The relaunches come before process.exit, as
      // nothing runs after that.
      await closeBrowser();
      lock.release();
      for (const options of relaunches) relaunch(options, launch, heirlooms);
      process.exit(exitCode);
    },
  });

  // Object.assign extends the emitter itself, so api and events are the same object, and the
  // client's listeners hear what is emitted through events. That is also why the check at the end
  // leaves out on, once and removeListener.
  const api = Object.assign(events, {
    isPackaged: launch.packaged,
    commandLine,
    getAppPath: () => launch.appDir,
    getName: () => name,
    setName(next: string) {
      name = next;
    },
    getPath,
    getVersion: () => manifest.version,
    isReady: () => isReady,
    whenReady: () => ready.promise,
    quit: lifecycle.quit,
    exit: lifecycle.exit,
    // Only queues the request. Nothing starts until endProcess, and two calls start two processes.
    relaunch: (options: Relaunch = {}) => void relaunches.push(options),
    requestSingleInstanceLock(newcomer?: Record<string, unknown>) {
      const isGranted = lock.request(newcomer);
      if (!isGranted) print(`${name} runs already: ${findAddress(getPath("userData")) ?? "it shows its window"}`);
      return isGranted;
    },
    releaseSingleInstanceLock: lock.release,
    setAsDefaultProtocolClient: (protocol: string) => !!protocols.add(protocol),
    setBadgeCount(count = 0) {
      badgeCount = count;
      return true;
    },
  } satisfies Omit<PlatformApp, "on" | "once" | "removeListener">);

  return {
    api,
    windowAllClosed: lifecycle.windowAllClosed,
    becomeReady() {
      // Set before the event, so that a "ready" listener that calls isReady gets true. Code
      // waiting for whenReady continues after those listeners have run.
      isReady = true;
      events.emit("ready");
      ready.resolve();
    },
    /** Whether another run follows this one. */
    isRestarting: () => relaunches.length > 0,
    /** The next run gets these listeners, so that nobody else can have their port meanwhile. */
    passOn(servers: Server[]) {
      heirlooms = servers;
    },
    /** The person starts the app again from the dock. */
    activate: () => void events.emit("activate"),
    /** The system hands over a link with the app's own scheme. */
    openUrl: (url: string) => void events.emit("open-url", createCancellableEvent(), url),
    state: () => ({ name, pid: process.pid, badgeCount, protocols: [...protocols], userData: getPath("userData") }),
  };
}
