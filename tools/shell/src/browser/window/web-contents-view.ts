import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { PlatformView } from "../../../../../apps/desktop/src/platform/windows.ts";
import type { WebContents } from "../contents/web-contents.ts";

/** The part of a window that shows its views. */
interface ViewParent {
  present(): void;
  removeChildView(view: PlatformView): void;
  takeKeysFrom(hidden: WebContents): void;
}

/** A page of its own, laid over a window's page. */
export class WebContentsView implements PlatformView {
  readonly webContents: WebContents;
  parent: ViewParent | null = null;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = true;
  #windowVisible = true;

  constructor(webContents: WebContents) {
    this.webContents = webContents;
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  getVisible(): boolean {
    return this.#visible;
  }

  /** A colour of eight digits begins with its opacity, as in Electron: "#00…" makes the page transparent. */
  setBackgroundColor(color: string): void {
    this.webContents.present({ transparent: color.startsWith("#00") && color.length === 9 });
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    this.#bounds = { x, y, width, height };
    this.present();
  }

  setVisible(visible: boolean): void {
    if (!visible) this.parent?.takeKeysFrom(this.webContents);
    this.#visible = visible;
    this.present();
    this.parent?.present();
  }

  present(windowVisible = this.#windowVisible): void {
    this.#windowVisible = windowVisible;
    if (this.webContents.isDestroyed()) return;
    const { width, height } = this.#bounds;
    this.webContents.present({ size: { width, height }, visible: windowVisible && this.#visible });
  }
}
