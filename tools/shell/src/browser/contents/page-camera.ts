import { setTimeout as sleep } from "node:timers/promises";
import type { PageChannel } from "../chromium/page-channel.ts";
import type { Answer, Parameters } from "../chromium/protocol.ts";

type Options = Parameters<"Page.captureScreenshot"> & { clip: object };
type Picture = Answer<"Page.captureScreenshot">;

/** Takes the page's pictures, also while its document changes. */
export interface PageCamera {
  take(options: Options): Promise<Picture>;
}

const PATIENCE_MS = 15_000;
const RETRY_MS = 50;

export function createPageCamera(channel: PageChannel): PageCamera {
  let nextDocument = Promise.withResolvers<null>();
  channel.on("Page.frameNavigated", () => {
    nextDocument.resolve(null);
    nextDocument = Promise.withResolvers();
  });

  return {
    async take(options) {
      const expired = sleep(PATIENCE_MS, "expired" as const, { ref: false });
      for (;;) {
        // Chromium never answers for a document that is replaced meanwhile.
        const picture = await Promise.race([ask(options), nextDocument.promise, expired]);
        if (picture === "expired") throw new Error("The page gives no picture.");
        if (picture) return picture;
      }
    },
  };

  /** Resolves to null between two documents, when there is nothing to see. */
  async function ask({ clip, ...options }: Options): Promise<Picture | null> {
    try {
      // Chromium counts from the top of the document, even if that is scrolled out of sight.
      const { pageX, pageY } = (await channel.send("Page.getLayoutMetrics")).cssVisualViewport;
      const shown = { ...clip, x: clip.x + pageX, y: clip.y + pageY };
      return await channel.send("Page.captureScreenshot", { ...options, clip: shown });
    } catch (error) {
      if (!/active page/.test(String(error))) throw error;
      return sleep(RETRY_MS, null);
    }
  }
}
