import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

test("only the limit of terminals is an answer; other failures are errors", async () => {
  const open = vi.fn();
  const { desktopCodexTerminal } = openBridge({ components: { codexTerminal: { open } } }).load();
  const candidate = { sessionId: "s", clientThreadId: "t", threadTitle: "Fix it" };
  const limit = Object.assign(new Error("Close one."), { code: "renderer_limit_reached", candidate });

  open.mockRejectedValueOnce(limit);
  expect(await desktopCodexTerminal.open({} as never)).toEqual({
    ok: false,
    error: { code: "renderer_limit_reached", message: "Close one.", candidate },
  });
  open.mockRejectedValueOnce(new Error("Codex Terminal requires an open mode."));
  await expect(desktopCodexTerminal.open({} as never)).rejects.toThrow("Codex Terminal requires an open mode.");
});
