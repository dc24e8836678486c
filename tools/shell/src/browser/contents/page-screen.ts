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
  /** While a person watches the page's pictures: how many pixels their screen has for each of the window's. */
  density: number | null;
}

export interface PageScreen {
  present(change: Partial<Presentation>): void;
  /** All of the page that its window shows, in the page's pixels. */
  area(): Rectangle;
  /** How many pixels the page's screen has for each of its window's. */
  density(): number;
  /** How many of the pixels in which Chromium takes the mouse's place there are for each of the page's own. */
  inputScale(): number;
  /** The page has a document. */
  begin(): void;
  /** Chromium paints only what could be seen. */
  whileVisible<Result>(work: () => Promise<Result>): Promise<Result>;
}

/** A view that flashes up and goes costs Chromium no work with its windows. */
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
  // Chromium's page process crashes when it gets the focus before its first document.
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
    // Chromium takes a page with the focus for visible.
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
    // Only a larger surface gives its pictures more pixels.
    const scale = inputScale();
    channel.post("Emulation.setDeviceMetricsOverride", { ...metrics, scale, dontSetVisibleSize: true });
    channel.post("Emulation.setVisibleSize", {
      width: Math.max(1, Math.round(size.width * density)),
      height: Math.max(1, Math.round(size.height * density)),
    });
  }

  /** Only a minimised window of Chromium makes a page hidden. */
  async function showOrHide(hide: boolean): Promise<void> {
    isHidden = hide;
    try {
      const { windowId } = await channel.send("Browser.getWindowForTarget");
      const windowState = hide ? "minimized" : "normal";
      await channel.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    } catch {
      // The page has gone meanwhile.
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
