import { EventEmitter } from "node:events";
import type { PlatformNotification, PlatformNotificationClass } from "../../../../apps/desktop/src/platform/menus.ts";

type NotificationOptions = NonNullable<ConstructorParameters<PlatformNotificationClass>[0]>;

export interface ShownNotification {
  readonly id: number;
  readonly options: NotificationOptions;
  emit(event: "click" | "action", ...args: unknown[]): boolean;
  close(): void;
}

/** Notifications, shown until the client or a person closes them. */
export function createNotifications(): {
  Notification: PlatformNotificationClass;
  shown(): ShownNotification[];
} {
  const shown = new Set<ShellNotification>();
  let lastId = 0;

  class ShellNotification extends EventEmitter implements PlatformNotification {
    readonly id = ++lastId;
    readonly options: NotificationOptions;

    constructor(options: NotificationOptions = {}) {
      super();
      this.options = options;
    }

    static isSupported(): boolean {
      return true;
    }

    show(): void {
      shown.add(this);
      this.emit("show");
    }

    close(): void {
      if (!shown.delete(this)) return;
      this.emit("close");
    }
  }

  return { Notification: ShellNotification, shown: () => [...shown] };
}
