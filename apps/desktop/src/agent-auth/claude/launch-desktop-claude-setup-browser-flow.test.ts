import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { launchDesktopClaudeSetupBrowserFlow } from "./launch-desktop-claude-setup-browser-flow.ts";

let logs: string[];
beforeEach(() => {
  logs = [];
  for (const level of ["info", "warn"] as const) {
    vi.spyOn(console, level).mockImplementation((_tag, line) => void logs.push(`${line.stage} ${line.status}`));
  }
});
afterEach(() => vi.restoreAllMocks());

/** Runs a sign-in whose browser visits these paths, relative to the redirect URI. */
async function launch(paths: string[], headers: Record<string, string> = {}) {
  const pages: unknown[] = [];
  let browsing: Promise<void> | undefined;
  const flow = launchDesktopClaudeSetupBrowserFlow({
    login: false,
    openExternalUrl(url) {
      browsing = browse(url);
      return browsing;
    },
    signal: new AbortController().signal,
  });
  const failure = await flow.then(
    () => null,
    (error: { code: string }) => error.code,
  );
  await browsing?.catch(() => {});
  return { failure, pages };

  async function browse(url: string): Promise<void> {
    const query = new URL(url).searchParams;
    for (const path of paths) {
      const address = new URL(path.replace("STATE", query.get("state")!), query.get("redirect_uri")!);
      const page = await fetch(address, { headers });
      pages.push([page.status, /<h1>(.*)<\/h1>/.exec(await page.text())?.[1]]);
    }
    if (headers["sec-fetch-dest"]) throw new Error(`Can't open ${url}.`);
  }
}

test.each([
  ["?state=other", [400, "Claude sign-in didn’t finish"], "callback_missing_code"],
  ["?error=access_denied&state=STATE", [400, "Claude sign-in didn’t finish"], "callback_missing_code"],
  ["?code=1&state=other", [400, "This sign-in link is out of date"], "callback_state_mismatch"],
])("a browser that comes back with %s ends the sign-in", async (path, page, code) => {
  expect(await launch(["/favicon.ico", path])).toEqual({ failure: code, pages: [[404, "Page not found"], page] });
  expect(logs).toContain("callback_listener closed");
});

test("a request from another site's frame doesn't end the sign-in, but a browser that fails to open does", async () => {
  const { failure, pages } = await launch(["?code=1&state=other"], { "sec-fetch-dest": "iframe" });
  expect(pages).toEqual([[404, "Page not found"]]);
  expect(failure).toBe("browser_open_failed");
});

test("a cancel frees the port, even while the system still opens the browser", async () => {
  const canceling = new AbortController();
  let address = "";
  const flow = launchDesktopClaudeSetupBrowserFlow({
    login: false,
    openExternalUrl(url) {
      address = new URL(url).searchParams.get("redirect_uri")!;
      canceling.abort();
      return new Promise(() => {});
    },
    signal: canceling.signal,
  });
  await expect(flow).rejects.toThrow("Desktop agent authentication canceled.");
  await expect(fetch(address)).rejects.toThrow("fetch failed");
  expect(logs.slice(-2)).toEqual(["flow canceled", "callback_listener closed"]);
});

test("a sign-in times out after ten minutes if the browser never comes back", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const openExternalUrl = vi.fn(async () => {});
  const { signal } = new AbortController();
  const flow = launchDesktopClaudeSetupBrowserFlow({ login: false, openExternalUrl, signal });
  const failure = expect(flow).rejects.toMatchObject({ code: "callback_server_closed" });
  while (openExternalUrl.mock.calls.length === 0) await new Promise(setImmediate);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await failure;
});
