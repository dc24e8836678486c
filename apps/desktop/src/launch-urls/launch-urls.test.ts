/*
 * Exercises the launch URL code as a whole, from command line, early links and open-url events to
 * the pending URL or the in-app path. A helper builds it with a fake protocol queue and, unless a
 * test passes windows, with none ready, so that accepted URLs stay pending and can be read back.
 * Console output is mocked before each test, which keeps it quiet and lets refusals be checked
 * through the last warning.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { omitLaunchUrls } from "./launch-url-rules.ts";
import { createLaunchUrls } from "./launch-urls.ts";

const APP = "http://localhost:5173";
let warn: ReturnType<typeof vi.spyOn>;

beforeEach(() => {
  warn = vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "info").mockReturnValue();
});
// Puts the real console back, so that the next test starts with fresh spies and no recorded calls.
afterEach(() => vi.restoreAllMocks());

/**
 * Building the object already resolves argv and drains the early links, so a test can check the
 * outcome right after this call.
 */
function launch({ argv = [] as string[], early = [] as string[], windows = null as never } = {}) {
  // Does nothing until setHandler replaces it. openUrl reads the variable at call time and
  // therefore reaches the handler that was registered during construction.
  let handler = (_url: string) => {};
  const protocolUrls = {
    pending: early,
    setHandler(next: (url: string) => void) {
      handler = next;
    },
  };
  const launchUrls = createLaunchUrls({
    argv,
    defaultStartUrl: `${APP}/desktop`,
    getReadyWindows: () => windows,
    protocolUrls,
    runtimeProfile: "dev",
  });
  return { launchUrls, protocolUrls, openUrl: (url: string) => handler(url) };
}

// The expected order of keys is the fixed order of the code's list, not that of the link:
// thread=t1&box=alpha comes out as box first. A team template is trimmed from " tpl 1 " to "tpl 1"
// and then encoded as tpl%201, and box is dropped.
test.each([
  ["keys in another order", "orvanedesktop://desktop?thread=t1&box=alpha", "/desktop?box=alpha&thread=t1"],
  [
    "a team template, whatever else it names",
    "orvanedesktop://desktop/?teamTemplate=%20tpl%201%20&box=x",
    "/desktop/team-templates/tpl%201",
  ],
  ["two values for a key, of which the first counts", "ORVANEDESKTOP://desktop?box=a&box=b", "/desktop?box=a"],
  ["nothing but an empty value", "orvanedesktop://desktop?box=", "/desktop"],
  ["the production web origin", `${buildSettings.webOrigin}/open/desktop?box=a&x=1`, "/desktop?box=a"],
  ["a workbench page's own address", "http://127.0.0.1:4000/desktop/t?x=1#y", "http://127.0.0.1:4000/desktop/t?x=1#y"],
])("follows a link with %s", (_name, link, expected) => {
  const { launchUrls } = launch({ argv: ["orvane", "--start-url", link] });
  // Relative expectations are resolved against APP; an absolute one keeps its own origin.
  expect(launchUrls.getPending()).toBe(new URL(expected, APP).href);
});

test.each([
  ["orvanedesktop://desktop?foo=secret", "Unsupported desktop app protocol query param foo."],
  ["orvanedesktop://DESKTOP", "Unsupported desktop app protocol action DESKTOP."],
  ["orvanedesktop://u@desktop", "Desktop app protocol URLs must not include credentials."],
  ["orvanedesktop://desktop#x", "Desktop app protocol URLs must not include hashes."],
  ["orvanedesktop://desktop/open", "Unsupported desktop app protocol path /open."],
  ["http://localhost:5173/help", "Unsupported desktop start path /help."],
  ["https://elsewhere.example/open/desktop?box=a", "Desktop dev builds only load loopback desktop URLs."],
])("refuses %s", (link, error) => {
  // The link is given twice, but only the joined option is resolved. Its refusal ends the search,
  // so the bare copy isn't tried.
  expect(launch({ argv: [link, `--start-url=${link}`] }).launchUrls.getPending()).toBeNull();
  expect(warn.mock.lastCall?.[2]).toMatchObject({ error });
  // Matters for the row with foo=secret: the key may appear in the warning, its value may not.
  expect(JSON.stringify(warn.mock.lastCall)).not.toContain("secret");
});

test("the arguments for a restart contain no link", () => {
  const argv = ["orvane", "--start-url", "x", "--no-sandbox", "--start-url=y", "ORVANEDESKTOP://desktop?box=a", "app"];
  expect(omitLaunchUrls(argv)).toEqual(["orvane", "--no-sandbox", "app"]);
});

test("the command line has one launch URL; if that is refused, no other is tried", () => {
  const [x, y, link] = [`${APP}/desktop?box=x`, `${APP}/desktop?box=y`, "orvanedesktop://desktop?box=z"];
  const pending = (...argv: string[]) => launch({ argv }).launchUrls.getPending();
  // The joined form wins over the separate one.
  expect(pending("--start-url", x, `--start-url=${y}`)).toBe(y);
  // An empty value still counts as the command line's choice, so the valid link after it is
  // ignored.
  expect(pending("--start-url=", link)).toBeNull();
  expect(pending(link, "--other")).toBe(`${APP}/desktop?box=z`);
});

// The argv link is pending first, then box=a and box=b replace it in turn. The refused last link
// changes nothing, because only an accepted URL is applied, so box=b remains.
test("the first page is the last valid link that arrived before the runtime was ready", () => {
  const early = ["orvanedesktop://desktop?box=a", "orvanedesktop://desktop?box=b", "orvanedesktop://nowhere"];
  const { launchUrls } = launch({ argv: ["orvanedesktop://desktop?box=argv"], early });
  expect(launchUrls.getPending()).toBe(`${APP}/desktop?box=b`);
  // The queue's own array has to be emptied in place, or the same links would remain listed as
  // waiting.
  expect(early).toEqual([]);
});

describe("with a window", () => {
  // The flag is what the page answers to the navigation request: true means that it takes the
  // path, false leads to a full load.
  test.each([true, false])("shows a link in place when the page takes it (%s), else loads it", (accepted) => {
    const windows = {
      loadMainWindowStartUrl: vi.fn(async () => {}),
      requestMainWindowNavigation: vi.fn(() => accepted),
      showMainWindow: vi.fn(),
    };
    const { launchUrls, openUrl } = launch({ windows: windows as never });
    openUrl("orvanedesktop://desktop?box=a");
    // The page is asked first in both cases, and gets a path without the origin.
    expect(windows.requestMainWindowNavigation).toHaveBeenCalledWith("/desktop?box=a");
    expect(windows.loadMainWindowStartUrl).toHaveBeenCalledTimes(accepted ? 0 : 1);
    // After a refusal the URL stays pending for the full load to pick up. After acceptance it is
    // no longer pending, so a later reload wouldn't open it again.
    expect(launchUrls.getPending()).toBe(accepted ? null : `${APP}/desktop?box=a`);
    expect(windows.showMainWindow).toHaveBeenCalled();

    // The link isn't opened yet: the page may hang and be replaced before it navigates.
    expect(launchUrls.getUnopened()).toBe(`${APP}/desktop?box=a`);
    // Clears both the pending URL and the one that the page was told to open.
    launchUrls.setPending(null);
    expect(launchUrls.getUnopened()).toBeNull();
  });
});

// Thread ids are decoded and then encoded as a query value, so a%20b becomes a+b. MCP links keep
// only the listed keys, in list order, which is why token disappears and mcpConnectionId comes
// first. The broken escape in /t/%E0%A4%A makes decoding throw, and that is turned into null.
test.each([
  [`${APP}/t/abc`, "/desktop?shared=abc"],
  [`${APP}/thread/a%20b/`, "/desktop?teamThread=a+b"],
  ["http://localhost:9999/t/abc", null],
  [`${APP}/desktop/x?y=1`, "/desktop/x?y=1"],
  [`${APP}/app/mcps?mcpName=%20Git%20&mcpConnectionId=c1&token=x`, "/desktop?mcpConnectionId=c1&mcpName=Git"],
  [`${APP}/?integration=mcp&mcpAgent=codex`, "/desktop?mcpAgent=codex&integration=mcp"],
  ["http://localhost:9999/app/mcps", null],
  [`${APP}/desktopx`, null],
  [`${APP}/open/desktop?box=a`, "/desktop?box=a"],
  ["http://user@localhost:5173/desktop", null],
  [`${APP}/t/%E0%A4%A`, null],
  ["https://elsewhere.example/desktop", null],
])("a link that opens a new window at %s has the in-app path %s", (url, path) => {
  // No window is needed, since the function only returns a path and opens nothing.
  expect(launch().launchUrls.resolveDesktopInternalNavigationPath(url, { source: "window-open" })).toBe(path);
});
