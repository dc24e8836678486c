import type { PlatformNotification, PlatformNotificationClass } from "../../platform/menus.ts";
import type { ComputerAccessNotifications } from "../service/computer-access-notifications.ts";

/** Requests go on where the system shows no notifications. */
export function createNotifications(Notification: PlatformNotificationClass): ComputerAccessNotifications {
  // A collected notification no longer reports its click.
  const shown = new Set<PlatformNotification>();
  return {
    show({ body, onClick = () => {}, onStop = () => {}, stopLabel, title }) {
      if (!Notification.isSupported()) return { close() {} };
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
