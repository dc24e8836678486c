import type * as Electron from "electron";
import { createDialogs } from "../system/dialogs.ts";
import { createSystemShell } from "../system/system-shell.ts";

export type TakenSystem = ReturnType<typeof takeOverSystem>;

/**
 * With `isAlone`, a test takes the person's place: dialogs, menus, notifications and links are taken over, so that it
 * can answer them. Otherwise the person answers them at the live page.
 */
export function takeOverSystem(
  { app, dialog, Menu, Notification, shell }: typeof Electron,
  { isAlone }: { isAlone: boolean },
) {
  const dialogs = createDialogs(() => app.getPath("downloads"));
  const systemShell = createSystemShell(process.env.ORVANE_BROWSER);
  const notifications = new Map<number, Electron.Notification>();
  let lastNotification = 0;
  let open: { menu: Electron.Menu; options: Electron.PopupOptions } | null = null;

  if (isAlone) takeOver();

  return {
    dialogs,
    notifications,
    records: systemShell.records,
    openMenu: () => open?.menu ?? null,
    closeMenu,
    clickNotification(id: number, action: string | null) {
      const notification = notifications.get(id);
      if (!notification) throw new Error(`No notification ${id} is shown.`);
      const index = notification.actions.findIndex(({ text }) => text === action);
      if (action !== null && index < 0) throw new Error(`The notification has no action "${action}".`);
      setImmediate(() => (action === null ? notification.emit("click", {}) : notification.emit("action", {}, index)));
    },
  };

  function takeOver(): void {
    Object.assign(dialog, dialogs.dialog);
    Object.assign(shell, systemShell.shell);
    Menu.prototype.popup = function (options = {}) {
      closeMenu(() => {});
      open = { menu: this, options };
    };
    Notification.prototype.show = function () {
      notifications.set(++lastNotification, this);
      this.emit("show");
    };
    Notification.prototype.close = function () {
      const [id] = [...notifications].find(([, notification]) => notification === this) ?? [];
      if (id !== undefined && notifications.delete(id)) this.emit("close");
    };
  }

  /** Closes the open menu. Runs `act`, what the person has chosen, before the menu's callback. */
  function closeMenu(act: () => void): void {
    const callback = open?.options.callback;
    open = null;
    act();
    setImmediate(() => callback?.());
  }
}
