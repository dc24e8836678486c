/*
 * Checks the shell calls of a page from the page's side, through the bridge, down to fake
 * components. The table covers what becomes of the values a page sends: each row makes one call
 * and expects either the component calls that result or an error text. The tests after it put in
 * their own fakes to check answers, logging and the choice between two paths.
 */
import { expect, test, vi } from "vitest";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

/**
 * Derived from what a page really gets, so a renamed or retyped shell method breaks these calls at
 * type checking.
 */
type Shell = DesktopPageObjects["desktopShell"];

/**
 * A complete, valid request, from which rows break one field at a time. Zero passes as a time and
 * null as a failure code, whereas -1 and undefined are refused.
 */
const reload = {
  foregroundAtMs: 4,
  requestedAtMs: 0,
  resumeOccurredAtMs: 2,
  runningDisconnectedAtMs: 3,
  daemonStatus: "connecting",
  runtimeInstanceId: "runtime",
  selectedThreadKey: "thread",
  failureCode: null,
};
/**
 * The blanks around the id show trimming, and the missing `enabled` shows the default of true.
 * Once trimmed, the id equals the `a` of the second item in the duplicate row.
 */
const item = { id: " a ", label: "Trace", type: "checkbox", checked: true } as const;
const notification = { alias: " box ", body: "Done", clientThreadId: "t1", title: "Ready" };

// A row holds its name, the call and the outcome. A list pairs each component method reached with
// its argument: 2.7 arrives as 2, and -5 as 0. A string is the text of the error. The `as never`
// casts let rows send what the types forbid but a page could still send.
test.each<[string, (shell: Shell) => unknown, unknown]>([
  ["a fraction", (shell) => shell.setAttentionCount(2.7), [["tray.setAttentionCount", 2]]],
  ["a negative count", (shell) => shell.setUnreadThreadCount(-5), [["unreadBadge.setDesktopUnreadThreadCount", 0]]],
  ["a count as text", (shell) => shell.setAttentionCount("3" as never), "Invalid desktop attention count."],
  [
    "repeated categories",
    (shell) => shell.setDesktopDebugLogCategories(["daemon", " composer " as "composer", "daemon"]),
    [["debugOptions.applyDesktopDebugLogCategories", ["daemon", "composer"]]],
  ],
  [
    "an unknown category",
    (shell) => shell.setDesktopDebugLogCategories(["network" as never]),
    "Invalid desktop debug log category.",
  ],
  [
    "a debug item",
    (shell) => shell.setDebugMenuItems([{ ...item, group: "other" as never }]),
    [["debugOptions.setRendererDebugMenuItems", [{ ...item, id: "a", enabled: true, group: "diagnostics" }]]],
  ],
  [
    "two items of one id",
    (shell) => shell.setDebugMenuItems([item, { ...item, id: "a" }]),
    "Invalid desktop debug menu item.",
  ],
  [
    "a support session without an e-mail",
    (shell) => shell.setSupportImpersonationMenuState({ isActive: true, targetEmail: " " }),
    [
      [
        "applicationMenu.updateSupportImpersonationMenuState",
        { canImpersonate: false, isActive: true, targetEmail: null },
      ],
    ],
  ],
  [
    "a notification",
    (shell) => shell.showThreadReadyNotification(notification),
    [["notifications.showThreadReadyNotification", { ...notification, alias: "box" }]],
  ],
  [
    "a notification without a title",
    (shell) => shell.showThreadReadyNotification({ ...notification, title: " " }),
    "Invalid desktop thread-ready notification request.",
  ],
  ["a download list", (shell) => shell.downloadUrl([] as never), "Desktop download request requires url and fileName."],
  ["no download", (shell) => shell.downloadUrl(null as never), "Invalid desktop download request."],
  ["a relative path", (shell) => shell.showItemInFolder("a.txt"), "The downloaded file path is invalid."],
  ["a path with a NUL", (shell) => shell.showItemInFolder("/a\0"), "The downloaded file path is invalid."],
  [
    "a reload with a negative time",
    (shell) => shell.requestSystemResumeRecoveryReload({ ...reload, requestedAtMs: -1 }),
    "Invalid system resume recovery reload timestamp.",
  ],
  [
    "a reload without a failure code",
    (shell) => shell.requestSystemResumeRecoveryReload({ ...reload, failureCode: undefined as never }),
    "Invalid system resume recovery reload context.",
  ],
])("checks what pages send: %s", async (_input, call, outcome) => {
  // `toEqual` treats a property that is undefined like a missing one, so rows don't tell those two
  // apart.
  expect(await reachedBy(({ desktopShell }) => call(desktopShell))).toEqual(outcome);
});

test("a recovery reload logs only the fields that it knows", async () => {
  const reloadWindow = vi.fn();
  // Keeps the log out of the test's output and records its arguments for the last check.
  const log = vi.spyOn(console, "info").mockImplementation(() => {});
  const { load, mainWindow } = openBridge({ components: { windows: { reloadWindow } } });
  // An extra field, as a page could add; it must not reach the log.
  const request = { ...reload, token: "secret" };

  expect(await load().desktopShell.requestSystemResumeRecoveryReload(request)).toBe(true);
  expect(reloadWindow).toHaveBeenCalledWith(mainWindow, { ignoreCache: false, source: "system-resume-recovery" });
  // The third argument follows the tag and the message. A leftover `token` would make this
  // comparison fail.
  expect(log.mock.calls[0]?.[2]).toEqual({ ...reload, accepted: true });
});

test("a hand-off link stays in the window; other links go to the browser", async () => {
  const openValidatedExternalUrlOrThrow = vi.fn();
  // Claims just one address, so that the two calls below take different paths.
  const openDesktopMcpHandoff = (url: unknown) => url === "https://app.example/app/mcps";
  const components = { externalOpener: { openValidatedExternalUrlOrThrow }, launchUrls: { openDesktopMcpHandoff } };
  const { desktopShell } = openBridge({ components }).load();

  expect(await desktopShell.openExternal("https://app.example/app/mcps")).toBe(true);
  // Must come before the second call, which does reach the opener.
  expect(openValidatedExternalUrlOrThrow).not.toHaveBeenCalled();
  expect(await desktopShell.openExternal("https://example.com/")).toBe(true);
  expect(openValidatedExternalUrlOrThrow).toHaveBeenCalledWith("https://example.com/", "desktop-shell");
});

test("the terminal bell beeps and draws attention only if asked to", async () => {
  const beep = vi.fn();
  const requestDesktopTerminalBellAttention = vi.fn();
  const { desktopShell } = openBridge({
    components: { windows: { requestDesktopTerminalBellAttention } },
    shell: { beep } as never,
  }).load();

  // A missing request is no error: nothing sounds, and the answer is still true.
  expect(await desktopShell.ringTerminalBell(null as never)).toBe(true);
  expect(await desktopShell.ringTerminalBell({ audible: true })).toBe(true);
  // Counts both calls together, so the one beep belongs to the request with `audible`.
  expect(beep).toHaveBeenCalledOnce();
  expect(requestDesktopTerminalBellAttention).not.toHaveBeenCalled();
});

test("on macOS the system decides about the microphone", async () => {
  // Refuses, because true would look the same as the answer given on other systems without asking.
  const askForMediaAccess = vi.fn(async () => false);
  const { load } = openBridge({ systemPlatform: "darwin", systemPreferences: { askForMediaAccess } });
  expect(await load().desktopShell.requestMicrophoneAccess()).toBe(false);
  expect(askForMediaAccess).toHaveBeenCalledWith("microphone");
});
