/*
 * Tests how terminals follow the life of their page, and how a failure to open one reaches the
 * page, with a fake terminal component behind the bridge.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

test("all terminals are detached when their page navigates", async () => {
  const detachAll = vi.fn();
  const { load, page } = openBridge({ components: { codexTerminal: { detachAll, open: vi.fn() } } });
  // Opens twice from the same page: if each open added its own listeners, the navigation below
  // would detach twice.
  for (let opened = 0; opened < 2; opened++) await load().desktopCodexTerminal.open({} as never);
  // A link that opens in the browser also starts a navigation, but the page stays.
  page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false });
  expect(detachAll).not.toHaveBeenCalled();
  page.emit("did-navigate");
  expect(detachAll).toHaveBeenCalledTimes(1);
});

test("only the limit of open terminals is returned as a value; other failures are thrown", async () => {
  const open = vi.fn();
  const { desktopCodexTerminal } = openBridge({ components: { codexTerminal: { open } } }).load();
  const candidate = { sessionId: "s", clientThreadId: "t", threadTitle: "Fix it" };
  // Carries the code and the candidate on the error itself, which is where the handler reads them.
  const limit = Object.assign(new Error("Close one."), { code: "renderer_limit_reached", candidate });

  open.mockRejectedValueOnce(limit);
  expect(await desktopCodexTerminal.open({} as never)).toEqual({
    ok: false,
    error: { code: "renderer_limit_reached", message: "Close one.", candidate },
  });
  // Has no code, so it must arrive as a rejection and not as a value with ok set to false.
  open.mockRejectedValueOnce(new Error("Codex Terminal requires an open mode."));
  await expect(desktopCodexTerminal.open({} as never)).rejects.toThrow("Codex Terminal requires an open mode.");
});
