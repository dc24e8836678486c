import type { PlatformBaseView, PlatformContentView } from "../../../../../apps/desktop/src/platform/windows.ts";
import type { WebContents } from "../contents/web-contents.ts";
import { WebContentsView } from "./web-contents-view.ts";

/** The views that lie over a window's page, the last one on top. */
export class ContentView implements PlatformContentView {
  readonly children: WebContentsView[] = [];
  /** Updates the window after a change of its views. */
  readonly present: () => void;

  /** Takes the keyboard from a view that is being hidden. */
  readonly takeKeysFrom: (hidden: WebContents) => void;

  constructor(present: () => void, takeKeysFrom: (hidden: WebContents) => void) {
    this.present = present;
    this.takeKeysFrom = takeKeysFrom;
  }

  addChildView(view: PlatformBaseView, index = this.children.length): void {
    if (!(view instanceof WebContentsView)) throw new TypeError("Only a WebContentsView can be added.");
    view.parent?.removeChildView(view);
    this.children.splice(index, 0, view);
    view.parent = this;
    this.present();
  }

  removeChildView(view: PlatformBaseView): void {
    const index = this.children.indexOf(view as WebContentsView);
    if (index < 0) return;
    const [removed] = this.children.splice(index, 1);
    removed!.parent = null;
    removed!.present(false);
  }

  presentViews(windowVisible: boolean): void {
    for (const view of this.children) view.present(windowVisible);
  }
}
