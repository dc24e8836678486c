import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopEmbeddedIdeState } from "../bridge/contract/embedded-ide.ts";
import type { PlatformSession } from "../platform/session.ts";
import { cancellable, type PageAnswer } from "../windows/testing/fake-page.ts";
import { createFakeWindowSystem, type FakeWindow } from "../windows/testing/fake-windows.ts";
import {
  createDesktopEmbeddedIdeManager,
  DESKTOP_EMBEDDED_IDE_PARK_DURATION_MS,
} from "./create-desktop-embedded-ide-manager.ts";
import { DesktopEmbeddedIdeGatewayError } from "./gateway/create-desktop-embedded-ide-gateway.ts";

const ORIGIN = "http://127.0.0.1:29997";
const bounds = { x: 100, y: 50, width: 400, height: 300 };
const target = (alias: string) => ({ alias, computeProvider: "e2b" as const, executionInstanceId: `inst-${alias}` });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Handler = (...args: unknown[]) => unknown;

/** Keeps the handlers that it is given, so that the test can call them. */
class FakeSession extends EventEmitter {
  rules: Record<string, Handler | null> = {};
  webRequest = { onBeforeSendHeaders: (_filter: object, hook: Handler | null) => this.#set("headers", hook) };
  setDevicePermissionHandler = (rule: Handler) => this.#set("device", rule);
  setDisplayMediaRequestHandler = (rule: Handler) => this.#set("display", rule);
  setPermissionCheckHandler = (rule: Handler) => this.#set("check", rule);
  setPermissionRequestHandler = (rule: Handler) => this.#set("request", rule);

  #set(name: string, rule: Handler | null): void {
    this.rules[name] = rule;
  }

  headersFor(url: string, requestHeaders: object = { accept: "*" }): unknown {
    let headers: unknown;
    this.rules.headers?.({ requestHeaders, url }, (answer: { requestHeaders: unknown }) => {
      headers = answer.requestHeaders;
    });
    return headers;
  }
}

function openDesk() {
  const answers: Record<string, PageAnswer> = {};
  const system = createFakeWindowSystem((url) => answers[new URL(url).pathname] ?? "document");
  const window = new system.BrowserWindow() as unknown as FakeWindow;
  window.focus();
  const sessions = new Map<string, FakeSession>();
  const gateways: { alias: string; capability: string; dispose: ReturnType<typeof vi.fn> }[] = [];
  const opened: string[] = [];
  const states: DesktopEmbeddedIdeState[] = [];
  let started = Promise.resolve();
  const createGateway = vi.fn(async ({ alias, capability }: { alias: string; capability: string }) => {
    await started;
    const gateway = { alias, capability, dispose: vi.fn(async () => {}) };
    gateways.push(gateway);
    return { ...gateway, origin: ORIGIN, port: 29_997, target: target(alias) };
  });
  const showMessageBox = vi.fn(async () => ({ response: 0, checkboxChecked: false }));
  const manager = createDesktopEmbeddedIdeManager({
    createGateway,
    dialog: { showMessageBox },
    gatewayPort: 29_997,
    getMainWindow: () => window.platform,
    onStateChange: (state) => states.push(state),
    openProxySocket: () => Promise.reject(new Error("Nothing connects here.")),
    openValidatedExternalUrl: (url) => void opened.push(url),
    session: {
      fromPartition(name: string) {
        if (!sessions.has(name)) sessions.set(name, new FakeSession());
        return sessions.get(name) as unknown as PlatformSession;
      },
    } as never,
    WebContentsView: system.WebContentsView,
  });
  return {
    answers,
    createGateway,
    gateways,
    manager,
    opened,
    sessions,
    showMessageBox,
    states,
    window,
    /** Delays the next gateway until the returned function is called. */
    holdGateway(): () => void {
      const { promise, resolve } = Promise.withResolvers<void>();
      started = promise;
      return resolve;
    },
    /** The phases that were reported since the last call, without repetitions. */
    takePhases: () =>
      states
        .splice(0)
        .map(({ errorCode, phase, visible }) => [phase, errorCode, visible && "visible"].filter(Boolean).join(" "))
        .filter((text, index, all) => text !== all[index - 1]),
    async showReady(alias = "harbor") {
      await manager.show({ bounds, target: target(alias) });
      await vi.waitFor(() => expect(manager.getState()).toMatchObject({ phase: "ready" }));
      const view = window.views.at(-1)!;
      return { page: view.webContents, view };
    },
  };
}

test("links out of the IDE open in the person's browser, and the phase follows each load of its page", async () => {
  const { answers, manager, opened, showReady, takePhases, window } = openDesk();
  const { page, view } = await showReady();
  expect(takePhases()).toEqual(["connecting", "ready visible"]);
  expect([page.getURL(), view.isVisibleView]).toEqual([ORIGIN, true]);

  page.emit("did-start-navigation", { url: `${ORIGIN}/#line-7`, isMainFrame: true, isSameDocument: true });
  page.follow("https://docs.example/");
  for (let n = 0; n < 100; n += 1) page.openWindow(`https://flood.example/${n}`);
  await vi.advanceTimersByTimeAsync(1_000);
  page.openWindow("https://help.example/");
  await vi.advanceTimersByTimeAsync(1_000);
  window.blur();
  page.openWindow("https://unasked.example/");
  page.emit("will-redirect", cancellable({ url: "https://frame.example/", isMainFrame: false }));
  await vi.advanceTimersByTimeAsync(0);
  expect(opened).toEqual(["https://docs.example/", "https://help.example/"]);
  expect(takePhases()).toEqual([]);

  Object.assign(answers, { "/file.zip": "download", "/gone": { statusCode: 404 }, "/cut": { errorCode: -101 } });
  for (const [path, phases] of [
    ["/file.zip", ["reconnecting", "ready visible"]],
    ["/gone", ["reconnecting", "error remote_unavailable"]],
    ["/other", ["reconnecting", "ready visible"]],
    ["/cut", ["reconnecting", "error remote_unavailable"]],
  ] as const) {
    page.follow(ORIGIN + path);
    await vi.advanceTimersByTimeAsync(0);
    expect(takePhases()).toEqual(phases);
  }
  page.emit("render-process-gone");
  expect(takePhases()).toEqual(["error renderer_crashed"]);
  delete answers["/cut"];
  await manager.show({ bounds, target: target("harbor") });
  await vi.advanceTimersByTimeAsync(0);
  expect(takePhases()).toEqual(["reconnecting", "ready visible"]);
});

test("an IDE whose reload has failed is replaced at the next request", async () => {
  const { answers, gateways, manager, showReady, takePhases } = openDesk();
  const tryAgain = () => manager.show({ bounds, target: target("harbor") });
  const { page } = await showReady();
  answers["/gone"] = { statusCode: 404 };
  page.follow(`${ORIGIN}/gone`);
  await vi.advanceTimersByTimeAsync(0);
  await tryAgain();
  await vi.advanceTimersByTimeAsync(0);
  expect([page.reloads, manager.getState().phase]).toEqual([1, "error"]);
  await tryAgain();
  await vi.advanceTimersByTimeAsync(0);
  expect([gateways.length, manager.getState().phase]).toEqual([2, "ready"]);

  answers["/"] = "hang";
  manager.reload();
  takePhases();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(takePhases()).toEqual(["error remote_unavailable"]);
  delete answers["/"];
  await tryAgain();
  await vi.advanceTimersByTimeAsync(0);
  expect([gateways.length, manager.getState().phase]).toEqual([3, "ready"]);
});

test("the window's page has the focus while an IDE reloads, and keeps it only if the person types there", async () => {
  const { answers, manager, showReady, window } = openDesk();
  const { page } = await showReady();
  const owned = () => [page, window.page].map(({ platform }) => manager.ownsWebContents(platform));
  const load = async (meanwhile: () => void) => {
    page.focus();
    window.page.isFocusedPage = false;
    answers["/"] = "hang";
    manager.reload();
    meanwhile();
    delete answers["/"];
    manager.reload();
    page.isFocusedPage = false;
    await vi.advanceTimersByTimeAsync(0);
    return page.isFocusedPage;
  };
  expect(owned()).toEqual([true, false]);
  expect(await load(() => expect([window.page.isFocusedPage, ...owned()]).toEqual([true, true, true]))).toBe(true);
  const press = (type: string, control = false) =>
    window.page.emit("before-input-event", {}, { type, key: "r", control });
  expect(await load(() => press("keyDown", true) && press("keyUp"))).toBe(true);
  expect(await load(() => press("keyDown"))).toBe(false);
  expect(owned()).toEqual([true, false]);
});

test("the IDE keeps to the bounds that the page sets, and is hidden while something covers it", async () => {
  const { manager, showReady, window } = openDesk();
  manager.setOcclusion({ id: "menu", occluded: true });
  await manager.show({ bounds, target: target("harbor") });
  await vi.waitFor(() => expect(manager.getState()).toMatchObject({ phase: "occluded", visible: false }));
  manager.setOcclusion({ id: "dialog", occluded: true });
  manager.setOcclusion({ id: "menu", occluded: false });
  expect(manager.getState()).toMatchObject({ phase: "occluded", visible: false });
  manager.setOcclusion({ id: "dialog", occluded: false });
  const { page, view } = await showReady();
  expect(view.isVisibleView).toBe(true);

  window.page.zoomFactor = 1.25;
  manager.setBounds({ x: 100, y: 50, width: 2000, height: 900 });
  expect(view.bounds).toEqual({ x: 125, y: 63, width: 1075, height: 737 });
  expect(manager.setBounds({ ...bounds, width: 0 })).toMatchObject({ phase: "ready", visible: false });
  manager.setBounds(bounds);
  window.minimize();
  expect([view.isVisibleView, manager.focus()]).toEqual([false, false]);
  window.restore();
  expect([view.isVisibleView, manager.focus(), page.isFocusedPage]).toEqual([true, true, true]);
  expect(manager.ownsWebContents(page.platform)).toBe(true);
});

test("the capability is sent only to the gateway, and the page may use only the clipboard", async () => {
  const { gateways, manager, sessions, showMessageBox, showReady } = openDesk();
  const { page } = await showReady();
  const [session] = sessions.values() as unknown as [FakeSession];
  const capability = gateways[0]!.capability;
  expect(capability).toMatch(/^[\w-]{43}$/);
  expect(session.headersFor(`${ORIGIN}/a`)).toEqual({ accept: "*", "x-orvane-ide-capability": capability });
  expect(session.headersFor(`${ORIGIN.replace("http", "ws")}/a`)).toHaveProperty("x-orvane-ide-capability");
  expect(session.headersFor("http://127.0.0.1:29997@evil.example/")).toEqual({ accept: "*" });
  const redirected = { accept: "*", "x-orvane-ide-capability": capability };
  expect(session.headersFor("https://elsewhere.example/", redirected)).toEqual({ accept: "*" });

  const check = (contents: unknown, permission: string, origin = `${ORIGIN}/`) =>
    session.rules.check!(contents, permission, origin);
  expect(check(page, "clipboard-sanitized-write")).toBe(true);
  const press = (key: string, modifiers: object) => {
    page.emit("before-input-event", {}, { type: "keyDown", key, ...modifiers });
    return [check(page, "clipboard-read"), check(page, "clipboard-read", "https://frame.example/")];
  };
  expect(press("v", {})).toEqual([false, false]);
  for (const [key, modifiers] of [
    ["V", { control: true, shift: true }],
    ["v", { meta: true }],
    ["Insert", { shift: true }],
  ] as const) {
    expect(press(key, modifiers)).toEqual([true, false]);
    vi.advanceTimersByTime(1_000);
    expect(check(page, "clipboard-read")).toBe(false);
  }
  expect(check(page, "clipboard-sanitized-write", "https://frame.example/")).toBe(false);
  expect(check(null, "clipboard-sanitized-write")).toBe(false);
  for (let count = 0; count < 3; count += 1) {
    const download = cancellable({});
    session.emit("will-download", download);
    expect(download.defaultPrevented).toBe(true);
  }
  expect(showMessageBox).toHaveBeenCalledOnce();

  await manager.dispose();
  expect(session.headersFor(`${ORIGIN}/a`)).toBeUndefined();
  expect(check({}, "notifications")).toBe(false);
  expect(session.listenerCount("will-download")).toBe(0);
  await showReady();
  expect(sessions.size).toBe(1);
  expect(gateways[1]!.capability).not.toBe(capability);
});

test("the latest request wins, and those it replaces leave nothing open", async () => {
  const { createGateway, gateways, holdGateway, manager, showReady, takePhases, window } = openDesk();
  await showReady("harbor");
  const { view } = await showReady("harbor");
  takePhases();
  const shows = ["tide", "ledger", "tide"].map((alias) => manager.show({ bounds, target: target(alias) }));
  expect(view.isVisibleView).toBe(false);
  await Promise.all(shows);
  expect(gateways.map(({ alias, dispose }) => [alias, dispose.mock.calls.length])).toEqual([
    ["harbor", 1],
    ["tide", 0],
  ]);
  await vi.waitFor(() => expect(manager.getState()).toMatchObject({ phase: "ready", target: target("tide") }));

  const startGateway = holdGateway();
  const overtaken = manager.show({ bounds, target: target("ledger") });
  // The previous IDE is still closing.
  await Promise.resolve();
  expect(manager.setOcclusion({ id: "none", occluded: false })).toMatchObject({ phase: "connecting", visible: false });
  await vi.advanceTimersByTimeAsync(0);
  const closing = manager.dispose();
  startGateway();
  expect(await overtaken).toMatchObject({ target: target("ledger") });
  expect(await closing).toMatchObject({ phase: "closed", target: null });
  expect(gateways.at(-1)!.dispose).toHaveBeenCalledOnce();
  expect(window.views).toEqual([]);

  createGateway.mockRejectedValueOnce(new DesktopEmbeddedIdeGatewayError("In use.", "local_port_in_use"));
  takePhases();
  await manager.show({ bounds, target: target("ledger") });
  expect(takePhases()).toEqual(["connecting", "error local_port_in_use"]);
  expect(manager.reload()).toBe(false);
});

test("an IDE that was parked for less than five minutes comes back as it was", async () => {
  const { gateways, manager, showReady, takePhases } = openDesk();
  const { page, view } = await showReady();
  takePhases();
  await manager.park();
  await vi.advanceTimersByTimeAsync(DESKTOP_EMBEDDED_IDE_PARK_DURATION_MS - 1);
  expect(await manager.show({ bounds, target: target("harbor") })).toMatchObject({ phase: "ready", visible: true });
  expect([view.webContents, page.reloads]).toEqual([page, 0]);
  await manager.park();
  await vi.advanceTimersByTimeAsync(DESKTOP_EMBEDDED_IDE_PARK_DURATION_MS);
  expect(takePhases()).toEqual(["parked", "ready visible", "parked", "closed"]);
  expect(gateways[0]!.dispose).toHaveBeenCalledOnce();
});

test.each<[string, (window: FakeWindow) => unknown]>([
  ["closes", (window) => window.destroy()],
  ["shows another document", (window) => window.page.follow("http://localhost:4000/desktop")],
  ["loses its page", (window) => window.page.emit("render-process-gone")],
])("when the window %s, the IDE is closed, even if it is still opening", async (_case, happens) => {
  for (const isThere of [true, false]) {
    const { gateways, holdGateway, manager, takePhases, window } = openDesk();
    const startGateway = holdGateway();
    if (isThere) startGateway();
    const shown = manager.show({ bounds, target: target("harbor") });
    await vi.advanceTimersByTimeAsync(0);
    happens(window);
    startGateway();
    await shown;
    await vi.advanceTimersByTimeAsync(0);
    expect(takePhases().at(-1)).toBe("closed");
    for (const { dispose } of gateways) expect(dispose).toHaveBeenCalledOnce();
    if (!window.isDestroyed()) expect(window.views).toEqual([]);
  }
});

test("a client that quits closes the IDE for good", async () => {
  const { gateways, manager, showReady } = openDesk();
  await showReady();
  await manager.prepareForQuit();
  expect(gateways[0]!.dispose).toHaveBeenCalledOnce();
  expect([manager.isAvailable(), await manager.park()]).toMatchObject([false, { phase: "closed" }]);
  await expect(manager.show({ bounds, target: target("harbor") })).rejects.toThrow("Embedded IDE manager is disposed.");
});
