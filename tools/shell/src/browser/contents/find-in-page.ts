import type { PlatformWebContents } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { PageBridge } from "../bridge/page-bridge.ts";
import { createEvent } from "../create-event.ts";
import { findText, stopFinding } from "../page-functions/find-text.ts";

type Find = Pick<PlatformWebContents, "findInPage" | "stopFindInPage">;

/** Searches the page's text; each request's result comes as an event with its id. */
export function createFind(bridge: PageBridge, emit: (event: "found-in-page", ...args: unknown[]) => void): Find {
  let lastId = 0;
  return {
    findInPage: (text, { forward = true, findNext = false, matchCase = false } = {}) => {
      if (!text) throw new TypeError("Must provide a non-empty search content");
      const requestId = ++lastId;
      bridge.run(findText, { text, forward, matchCase, restart: findNext }).then(
        (result = { matches: 0, activeMatchOrdinal: 0 }) =>
          emit("found-in-page", createEvent(), { requestId, ...result, finalUpdate: true }),
        // The document has gone, and with it the search.
        () => {},
      );
      return requestId;
    },
    stopFindInPage: (action) => void bridge.run(stopFinding, action).catch(() => {}),
  };
}
