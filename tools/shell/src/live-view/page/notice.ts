/*
 * Fills one cover element with a title, a text and perhaps a button, and hides it again when a
 * scene shows a computer that is awake and unlocked. A lost connection is announced at once, and a
 * timer adds a question if no scene arrives in time.
 */
import type { Scene } from "../scene.ts";
import { el } from "./dom.ts";
import type { Link } from "./link.ts";

export interface Notice {
  showComputer(scene: Scene): void;
  /** Says that the connection is lost, and is being opened again. */
  showLost(title?: string): void;
  showQuit(name: string): void;
}

const PATIENCE_MS = 8_000;

/** Covers the desk while nothing on it could be used, and says why. */
export function createNotice(cover: HTMLElement, link: () => Link): Notice {
  // Also marks that a loss has been announced: it stays set after the timer fires, until a scene
  // arrives.
  let lateness: ReturnType<typeof setTimeout> | undefined;

  return {
    showComputer({ asleep, locked }) {
      // A scene proves that the connection is back. A timer left running would cover the desk
      // again.
      clearTimeout(lateness);
      lateness = undefined;
      if (asleep) show("closed", "This computer is asleep", "", "Wake up", () => link().post("changePower", "wake"));
      else if (locked) show("closed", "The screen is locked", "", "Unlock", () => link().post("changePower", "unlock"));
      else cover.hidden = true;
    },
    showLost(title = "Connecting again…") {
      // The link reports a loss after each failed attempt. Repeats must neither start more timers
      // nor replace the question or the title of a restart.
      if (lateness) return;
      show("", title, "");
      const question = "Is the client still running, and the way to its computer open?";
      lateness = setTimeout(show, PATIENCE_MS, "", "Connecting again…", question);
    },
    showQuit(name) {
      show("closed", `${name} has quit`, "“npm start” opens it again, at a new address. You can close this page.");
    },
  };

  function show(kind: string, title: string, text: string, action?: string, run?: () => void): void {
    const key = `${kind} ${title} ${text}`;
    // Scenes repeat the same state. Rebuilding would replace the button while someone may be
    // pressing it, and take the focus again.
    if (!cover.hidden && cover.dataset.shown === key) return;
    cover.dataset.shown = key;
    cover.className = kind;
    cover.replaceChildren(
      el(
        "div",
        {},
        el("h1", {}, title),
        text && el("p", {}, text),
        action && el("button", { className: "push primary", onclick: run }, action),
      ),
    );
    // A hidden button can't take the focus, so the cover appears first.
    cover.hidden = false;
    cover.querySelector("button")?.focus();
  }
}
