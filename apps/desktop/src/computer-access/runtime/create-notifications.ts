/*
 * Shows system notifications and returns a handle that closes them. A shown notification is held
 * in a set until its close event or the handle removes it. Without system support the handle does
 * nothing, so callers need no check of their own.
 */
import type { PlatformNotification, PlatformNotificationClass } from "../../platform/menus.ts";
import type { ComputerAccessNotifications } from "../service/computer-access-notifications.ts";

/** Where the system has no notifications, requests work without them. */
export function createNotifications(Notification: PlatformNotificationClass): ComputerAccessNotifications {
  // Keeps notifications from being garbage-collected: they would no longer report clicks.
  const shown = new Set<PlatformNotification>();
  return {
    show({ body, onClick = () => {}, onStop = () => {}, stopLabel, title }) {
      if (!Notification.isSupported()) return { close() {} };
      // There is one action at most, so the "action" handler needn't look at which button was
      // pressed.
      const actions = stopLabel ? [{ type: "button" as const, text: stopLabel }] : [];
      const notification = new Notification({ title, body, actions });
      notification.on("click", onClick);
      notification.on("action", onStop);
      notification.on("close", () => shown.delete(notification));
      shown.add(notification);
      notification.show();
      return {
        close() {
          shown.delete(notification);
          notification.close();
        },
      };
    },
  };
}
