import { text } from "../bridge/checks.ts";
import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { ThreadReadyNotification } from "../bridge/contract/shell.ts";
import type { PlatformNotification, PlatformNotificationClass } from "../platform/menus.ts";

export interface NotificationDeps {
  Notification: PlatformNotificationClass;
  /** Called again for each notification. */
  isSoundEnabled(): boolean;
  requestMainWindowEvent: SendMainWindowEvent;
}

/** Shows which threads wait for the user: one notification for each. The page decides when. */
export function createNotificationRuntime({ Notification, isSoundEnabled, requestMainWindowEvent }: NotificationDeps) {
  // Also keeps the notifications from being garbage-collected: they would no longer report a click.
  const shown = new Map<string, PlatformNotification>();
  return { clearThreadReadyNotifications, hideThreadReadyNotification, showThreadReadyNotification };

  /** Returns whether this computer shows notifications. */
  function showThreadReadyNotification(request: ThreadReadyNotification): boolean {
    if (!Notification.isSupported()) return false;
    const clientThreadId = requireClientThreadId(request.clientThreadId);
    const alias = text(request.alias, "Forgebay alias is required.");
    const title = text(request.title, "Notification title is required.");
    const body = text(request.body, "Notification body is required.");

    takeDown(clientThreadId);
    const notification = new Notification({ title, body, silent: !isSoundEnabled() });
    shown.set(clientThreadId, notification);
    notification.once("click", () =>
      requestMainWindowEvent("desktop-shell:thread-ready-notification-activated", { alias, clientThreadId }),
    );
    notification.once("close", () => {
      // The "close" event of a replaced notification may come after its successor is shown.
      if (shown.get(clientThreadId) === notification) shown.delete(clientThreadId);
    });
    notification.show();
    return true;
  }

  /** Returns whether the thread had a notification. */
  function hideThreadReadyNotification(clientThreadId: string): boolean {
    return takeDown(requireClientThreadId(clientThreadId));
  }

  function clearThreadReadyNotifications(): void {
    for (const clientThreadId of [...shown.keys()]) takeDown(clientThreadId);
  }

  function takeDown(clientThreadId: string): boolean {
    const notification = shown.get(clientThreadId);
    shown.delete(clientThreadId);
    notification?.close();
    return notification !== undefined;
  }
}

function requireClientThreadId(value: string): string {
  return text(value, "Client thread id is required.");
}
