import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { PageChannel } from "../chromium/page-channel.ts";

/** How a page is seen. */
export interface Presentation {
  size: { width: number; height: number };
  visible: boolean;
  focused: boolean;
  zoomFactor: number;
  colorScheme: "dark" | "light";
  /** Shows what lies behind the page where the page itself has no background. */
  transparent: boolean;
  /** The viewer's screen pixels for each pixel of the window; null while nobody watches the pictures. */
  density: number | null;
}

export interface PageScreen {
  present(change: Partial<Presentation>): void;
  /** The part of the page that its window shows, in the page's pixels. */
  area(): Rectangle;
  /** The number of screen pixels for each pixel of the page's window. */
  density(): number;
  /** The factor from the page's own pixels to those in which Chromium expects the mouse's place. */
  inputScale(): number;
  /** Call it once the page has a document. */
  begin(): void;
  /** Shows a hidden page during the work: Chromium paints only visible pages. */
  whileVisible<Result>(work: () => Promise<Result>): Promise<Result>;
}

/** Hiding a page minimizes its window in Chromium. This delay saves that work for views that come and go quickly. */
const HIDE_DELAY_MS = 500;

/** Makes the page see its size, zoom, visibility, focus and colours as they are. */
export function createPageScreen(channel: PageChannel, size: Presentation["size"]): PageScreen {
  let now: Presentation = {
    size,
    visible: true,
    focused: false,
    zoomFactor: 1,
    colorScheme: "light",
    transparent: false,
    density: null,
  };
  // False before the first document: if the page got the focus then, Chromium's page process would crash.
  let begun = false;
  let hasFocus = false;
  let isHidden = false;
  let hiding: NodeJS.Timeout | undefined;
  resize();

  return {
    area: () => ({ x: 0, y: 0, ...pageSize() }),
    density: () => now.density ?? 1,
    inputScale,
    begin: () => {
      begun = true;
      giveFocus();
    },
    whileVisible: async (work) => {
      if (!isHidden) return work();
      await showOrHide(false);
      try {
        return await work();
      } finally {
        if (!now.visible) await showOrHide(true);
      }
    },
    present: (change) => {
      const before = now;
      now = { ...now, ...change };
      if (!sameSize(now, before)) resize();
      if (now.visible !== before.visible) {
        clearTimeout(hiding);
        if (!now.visible) hiding = setTimeout(showOrHide, HIDE_DELAY_MS, true).unref();
        else if (isHidden) void showOrHide(false);
      }
      if (now.colorScheme !== before.colorScheme) {
        const features = [{ name: "prefers-color-scheme", value: now.colorScheme }];
        channel.post("Emulation.setEmulatedMedia", { features });
      }
      if (now.transparent !== before.transparent) {
        const color = now.transparent ? { color: { r: 0, g: 0, b: 0, a: 0 } } : {};
        channel.post("Emulation.setDefaultBackgroundColorOverride", color);
      }
      giveFocus();
    },
  };

  function pageSize(): Presentation["size"] {
    const { size, zoomFactor } = now;
    return {
      width: Math.max(1, Math.round(size.width / zoomFactor)),
      height: Math.max(1, Math.round(size.height / zoomFactor)),
    };
  }

  function inputScale(): number {
    return now.density === null ? 1 : now.zoomFactor * now.density;
  }

  function giveFocus(): void {
    // A hidden page doesn't get the focus: to Chromium, a page that has the focus is visible.
    const enabled = begun && now.focused && now.visible;
    if (enabled === hasFocus) return;
    hasFocus = enabled;
    channel.post("Emulation.setFocusEmulationEnabled", { enabled });
  }

  /** A zoomed page has fewer and larger pixels, as in a browser. */
  function resize(): void {
    const { size, zoomFactor, density } = now;
    const metrics = {
      ...pageSize(),
      deviceScaleFactor: zoomFactor * (density ?? 1),
      mobile: false,
    };
    if (density === null) {
      channel.post("Emulation.setDeviceMetricsOverride", metrics);
      return;
    }
    // Enlarges the page's surface, since only that gives its pictures more pixels.
    const scale = inputScale();
    channel.post("Emulation.setDeviceMetricsOverride", { ...metrics, scale, dontSetVisibleSize: true });
    channel.post("Emulation.setVisibleSize", {
      width: Math.max(1, Math.round(size.width * density)),
      height: Math.max(1, Math.round(size.height * density)),
    });
  }

  /** Minimises or restores the page's window in Chromium, since only that makes a page hidden or visible. */
  async function showOrHide(hide: boolean): Promise<void> {
    isHidden = hide;
    try {
      const { windowId } = await channel.send("Browser.getWindowForTarget");
      const windowState = hide ? "minimized" : "normal";
      await channel.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    } catch {
      // Ignores a failure: the page may have closed meanwhile.
    }
  }
}

function sameSize(a: Presentation, b: Presentation): boolean {
  return (
    a.size.width === b.size.width &&
    a.size.height === b.size.height &&
    a.zoomFactor === b.zoomFactor &&
    a.density === b.density
  );
}
