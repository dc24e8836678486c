import type { Scene } from "../scene.ts";
import { el, icon } from "./dom.ts";
import type { Link } from "./link.ts";

/** Notifications without actions disappear after this time, as they cover the window's buttons. */
const STAYS_MS = 10_000;

/** Shows the client's notifications as cards in a corner, and tells the client of clicks on them. */
export function createNotifications(area: HTMLElement, link: Link): (scene: Scene) => void {
  const cards = new Map<number, HTMLElement>();
  return ({ notifications }) => {
    for (const [id, card] of cards) {
      if (notifications.some((shown) => shown.id === id)) continue;
      card.remove();
      cards.delete(id);
    }
    for (const notification of notifications) {
      if (cards.has(notification.id)) continue;
      const card = describe(notification);
      cards.set(notification.id, card);
      area.prepend(card);
    }
  };

  function describe({ id, title, body, actions = [] }: Scene["notifications"][number]): HTMLElement {
    // As on other desktops, a click also closes the notification.
    const open = (action?: string) => {
      link.post("clickNotification", id, action);
      close();
    };
    const close = () => link.post("closeNotification", id);
    // While the tab is hidden, the notification stays until the person comes back.
    const expire = () => (document.hidden ? addEventListener("visibilitychange", stay, { once: true }) : close());
    const stay = () => setTimeout(expire, STAYS_MS);
    if (actions.length === 0) stay();
    return el(
      "article",
      { className: "notification" },
      el("button", { className: "body", onclick: () => open() }, el("b", {}, title), el("span", {}, body)),
      el("button", { className: "tool", title: "Dismiss", ariaLabel: "Dismiss", onclick: close }, icon("close")),
      actions.length > 0 &&
        el(
          "footer",
          {},
          ...actions.map(({ text }) => el("button", { className: "push", onclick: () => open(text) }, text)),
        ),
    );
  }
}
