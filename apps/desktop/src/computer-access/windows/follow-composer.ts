import { TIMED_OUT } from "@orvane/forgebay-core/time-limit";
import { listenToEach } from "../../platform/events.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { type ComposerAnchor, readComposerAnchor } from "./composer-anchor.ts";
import { type PageControls, placeWindow } from "./page-controls.ts";
import { placeCard } from "./place-card.ts";

const CARD_FOLLOW_INTERVAL_MS = 500;

export interface FollowingCard {
  fit(): Promise<void>;
  /** Shows the card now and whenever the main window is visible, and moves it with the message box. */
  appear(): void;
  /** Call it once the card's window has closed. */
  stop(): void;
}

/** Keeps the approval card above the main window's message box, or else in the window's corner. */
export function followComposer(card: PlatformWindow, parent: PlatformWindow, controls: PageControls): FollowingCard {
  let anchor: ComposerAnchor | null = null;
  let fittedTo = "";
  let zoomFactor = 0;
  let timer: NodeJS.Timeout | undefined;
  let stopListening: (() => void)[] = [];

  return {
    fit,
    appear() {
      stopListening = [
        listenToEach(parent, ["hide", "minimize"], () => card.isDestroyed() || card.hide()),
        listenToEach(parent, ["restore", "show"], () => void controls.queue(() => controls.change(showWithParent))),
      ];
      showWithParent();
      followSoon();
    },
    stop() {
      clearTimeout(timer);
      for (const stop of stopListening) stop();
    },
  };

  function showWithParent(): void {
    if (parent.isVisible() && !parent.isMinimized()) card.showInactive();
  }

  function followSoon(): void {
    timer = setTimeout(async () => {
      await controls.queue(follow);
      if (!card.isDestroyed()) followSoon();
    }, CARD_FOLLOW_INTERVAL_MS);
  }

  async function follow(): Promise<void> {
    await findAnchor();
    if (describePlace() !== fittedTo) await controls.change(place);
  }

  async function fit(): Promise<void> {
    await findAnchor();
    await place();
  }

  async function place(): Promise<void> {
    followZoom();
    const bounds = parent.getBounds();
    placeWindow(card, placeCard(await controls.measure(bounds, anchor?.width), anchor, bounds));
    fittedTo = describePlace();
  }

  /** Applies each change of the workbench's zoom to the card. Until the next change, people can zoom the card alone. */
  function followZoom(): void {
    if (zoomFactor === parent.webContents.zoomFactor) return;
    zoomFactor = parent.webContents.zoomFactor;
    card.webContents.zoomFactor = zoomFactor;
  }

  async function findAnchor(): Promise<void> {
    const found = await readComposerAnchor(parent);
    // The card stays where it is while the page is busy.
    if (found !== TIMED_OUT) anchor = found;
  }

  /** What the card's size and place depend on. The card's own zoom is included, since people can change that, too. */
  function describePlace(): string {
    const zooms = [card, parent].map(({ webContents }) => webContents.zoomFactor);
    return JSON.stringify([zooms, anchor ?? parent.getBounds()]);
  }
}
