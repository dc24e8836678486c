/*
 * Keeps the notifications on show in a set and lets a caller answer or close them as a person
 * would. A notification enters the set with `show` and leaves it with `close`; answering just
 * emits events and leaves it there.
 */
import { EventEmitter } from "node:events";
import type { PlatformNotification, PlatformNotificationClass } from "../../../../apps/desktop/src/platform/menus.ts";

type NotificationOptions = NonNullable<ConstructorParameters<PlatformNotificationClass>[0]>;

export interface ShownNotification extends NotificationOptions {
  readonly id: number;
  /** Clicks on the notification, or on one of its actions, as a person does. */
  answer(action: string | null): void;
  close(): void;
}

/** Notifications, shown until the client or a person closes them. */
export function createNotifications(): {
  Notification: PlatformNotificationClass;
  shown(): ShownNotification[];
  find(id: number): ShownNotification | undefined;
} {
  const shown = new Set<ShellNotification>();
  let lastId = 0;

  class ShellNotification extends EventEmitter implements PlatformNotification {
    /**
     * Given at construction, so an id may belong to a notification that was never shown and that
     * `find` doesn't return.
     */
    readonly id = ++lastId;
    readonly actions: NonNullable<NotificationOptions["actions"]>;
    readonly body: string;
    readonly title: string;

    constructor({ actions = [], body = "", title = "" }: NotificationOptions = {}) {
      super();
      this.actions = actions;
      this.body = body;
      this.title = title;
    }

    static isSupported(): boolean {
      return true;
    }

    show(): void {
      // Showing twice keeps one entry, but emits "show" again.
      shown.add(this);
      this.emit("show");
    }

    answer(action: string | null): void {
      // The event carries the action's position, not its text. With actions "Reply" and "Mute",
      // "Mute" emits index 1; an unknown text emits nothing.
      const index = this.actions.findIndex(({ text }) => text === action);
      if (action === null) this.emit("click", {});
      else if (index >= 0) this.emit("action", {}, index);
    }

    close(): void {
      // Emits "close" just for a notification that was on show, so a second call is silent.
      if (!shown.delete(this)) return;
      this.emit("close");
    }
  }

  return {
    Notification: ShellNotification,
    shown: () => [...shown],
    find: (id) => [...shown].find((notification) => notification.id === id),
  };
}
