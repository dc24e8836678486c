import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ComputerAccessNotifications, ShownNotification } from "./computer-access-notifications.ts";
import { describeRunning } from "./request-wording.ts";

/** Requests that end sooner aren't shown. */
const RUNNING_NOTICE_DELAY_MS = 1_000;

export interface RunningRequestsDeps {
  notifications: ComputerAccessNotifications;
  onChange(): void;
  openThread(request: ComputerAccessRequest): void;
}

interface RunningRequest {
  request: ComputerAccessRequest;
  stop(): void;
  /** Null until the request has run for a second. From then on, the menu lists the request, too. */
  notification: ShownNotification | null;
  timer: NodeJS.Timeout;
}

/** Shows the person what agents do here at this moment, with a way to stop it. */
export function createRunningRequests({ notifications, onChange, openThread }: RunningRequestsDeps) {
  const running = new Map<string, RunningRequest>();
  return {
    begin(request: ComputerAccessRequest, stop: () => void): void {
      const timer = setTimeout(() => announce(entry), RUNNING_NOTICE_DELAY_MS);
      const entry: RunningRequest = { request, stop, notification: null, timer };
      running.set(request.requestId, entry);
      onChange();
    },

    end(requestId: string): void {
      const entry = running.get(requestId);
      if (!entry) return;
      running.delete(requestId);
      clearTimeout(entry.timer);
      entry.notification?.close();
      onChange();
    },

    stop: (requestId: string): void => running.get(requestId)?.stop(),

    /**
     * For a change of accounts: a copy that one account has allowed must not be uploaded to the next one. Commands go
     * on until they end by themselves.
     */
    stopCopies(): void {
      for (const { request, stop } of running.values()) if (request.operation === "get") stop();
    },

    stopAll(): void {
      for (const { stop } of running.values()) stop();
    },

    list: () =>
      [...running.values()].flatMap(({ notification, request }) =>
        notification ? [{ requestId: request.requestId, label: describeRunning(request) }] : [],
      ),
  };

  function announce(entry: RunningRequest): void {
    entry.notification = notifications.show({
      title: "Computer access",
      body: describeRunning(entry.request),
      stopLabel: "Stop",
      onStop: entry.stop,
      onClick: () => openThread(entry.request),
    });
    onChange();
  }
}
