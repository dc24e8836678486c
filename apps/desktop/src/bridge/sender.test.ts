/*
 * Checks which pages may use which channels. Strangers of several kinds are refused by the guarded
 * requests, the web application is accepted, and the settings page and other main-window documents
 * get in just where a channel lets them. Each test opens a fresh bridge with components that would
 * answer, so that a refusal stands out.
 */
import { expect, test, vi } from "vitest";
import { APP_URL, FakePage, openBridge, SETTINGS_PAGE } from "./testing/open-bridge.ts";

function openGuardedBridge() {
  const components = {
    authStorage: { getItem: async () => "a token" },
    codexTerminal: { isAvailable: () => true, closeAll: () => {} },
    computerAccess: { turnOff: async () => {} } as never,
    embeddedIde: { isAvailable: () => true, focus: () => true } as never,
    mainWindowServices: { setSettingsNavigationAvailable: vi.fn() },
    passkeyBroker: { setTarget: vi.fn() },
    settings: { buildDesktopSettingsState: () => ({ colorSchemes: [] }) as never },
    windows: { consumeMainWindowReloadDiagnostic: () => ({ probeCount: 1 }) as never },
  };
  // Hands out the components as well, so that tests can look at their spies.
  return { ...openBridge({ components }), components };
}

/**
 * Each entry finds its page, and if need be a frame, in the bridge of the running test. They are
 * functions because some of them change that page.
 */
const strangers: [string, (bridge: ReturnType<typeof openGuardedBridge>) => [FakePage, object?]][] = [
  ["a frame inside the web application", ({ page }) => [page, { url: APP_URL, parent: page.mainFrame }]],
  [
    "another site's page in the main window",
    ({ page }) => [Object.assign(page, { mainFrame: { url: "https://id.example/", parent: null } })],
  ],
  ["an app page in another window", () => [new FakePage(2, APP_URL)]],
  ["the settings page", () => [new FakePage(2, `file://${SETTINGS_PAGE}`)]],
  ["a page that is gone", ({ page }) => [Object.assign(page, { isGone: true })]],
];

test.each(strangers)("%s is refused", async (_who, find) => {
  const bridge = openGuardedBridge();
  const ipc = bridge.ipcOf(...find(bridge));

  // The messages differ because a family of channels can set its own `refusal`.
  await expect(ipc.invoke("desktop-auth:get-token-storage-item", "key")).rejects.toThrow("Desktop request denied.");
  await expect(ipc.invoke("desktop-codex-terminal:close-all")).rejects.toThrow("Desktop request denied.");
  await expect(ipc.invoke("desktop-embedded-ide:focus")).rejects.toThrow("Unauthorized embedded IDE request.");
  await expect(ipc.invoke("desktop-computer-access:turn-off")).rejects.toThrow("Computer access request denied.");
  await expect(ipc.invoke("desktop-passkey:set-target", null)).rejects.toThrow(
    "Desktop passkey target request denied.",
  );
  // A rejection alone wouldn't show that the handler was never reached.
  expect(bridge.components.passkeyBroker.setTarget).not.toHaveBeenCalled();

  // Every page gets an answer on these channels.
  expect(ipc.sendSync("desktop-codex-terminal:is-available")).toBe(false);
  expect(ipc.sendSync("desktop-embedded-ide:is-available")).toBe(false);
  // Knowing that the feature is there doesn't open it: the same page was refused `turn-off` above.
  expect(ipc.sendSync("desktop-computer-access:is-available")).toBe(true);
  // Here a stranger gets a plain `false` instead of a rejection.
  expect(await ipc.invoke("desktop-shell:request-microphone-access")).toBe(false);
});

// The counterpart of the refusals: the same components answer here, so the strangers were turned
// away for who they are, not because a component was missing.
test("requests of the web application are accepted", async () => {
  const { ipcOf, page } = openGuardedBridge();
  const ipc = ipcOf(page);
  expect(await ipc.invoke("desktop-auth:get-token-storage-item", "key")).toBe("a token");
  expect(await ipc.invoke("desktop-embedded-ide:focus")).toBe(true);
  expect(ipc.sendSync("desktop-codex-terminal:is-available")).toBe(true);
  expect(await ipc.invoke("desktop-shell:request-microphone-access")).toBe(true);
});

test("the settings page reaches the settings, and no other local file does", async () => {
  const { ipcOf } = openGuardedBridge();
  // The query must not matter: `fileURLToPath` leaves out "?theme=dark", and what remains equals
  // the settings page's path.
  const settingsPage = new FakePage(2, `file://${SETTINGS_PAGE}?theme=dark`);
  expect(await ipcOf(settingsPage).invoke("desktop-settings:get-state")).toEqual({ colorSchemes: [] });
  // Access is granted channel by channel: this page may read the state but not change a section
  // this way.
  await expect(ipcOf(settingsPage).invoke("desktop-settings:update-section", {})).rejects.toThrow("denied");

  // Shares the `file:` scheme with the settings page, but not its path.
  const otherFile = ipcOf(new FakePage(3, "file:///home/me/Downloads/index.html"));
  await expect(otherFile.invoke("desktop-settings:get-state")).rejects.toThrow("denied");
});

test("any main-window document can say that it has no settings dialog, and read the reload diagnostic", async () => {
  const { components, ipcOf, page } = openGuardedBridge();
  const { setSettingsNavigationAvailable } = components.mainWindowServices;
  // Now a local file in the main window, so what lets it in must be its window and not its
  // address.
  page.mainFrame.url = "file:///app/src/boot-window/index.html";
  ipcOf(page).send("desktop-settings:navigation-ready", false);
  // A message has no answer that could show a refusal; the missing `true` in the spy's calls is
  // the evidence.
  ipcOf(new FakePage(2, APP_URL)).send("desktop-settings:navigation-ready", true);
  expect(setSettingsNavigationAvailable.mock.calls).toEqual([[false]]);

  expect(await ipcOf(page).invoke("desktop-shell:consume-main-window-reload-diagnostic")).toEqual({ probeCount: 1 });
  const elsewhere = ipcOf(new FakePage(2, APP_URL));
  // Another window gets null rather than an error, even with the web application's own address.
  expect(await elsewhere.invoke("desktop-shell:consume-main-window-reload-diagnostic")).toBeNull();
});
