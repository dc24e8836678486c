/*
 * Drives the session guards without a real browser session. `setUp` hands them a fake session that
 * keeps each installed handler, and the tests then call those handlers as the platform would. The
 * main window sits in a mutable `state` object, so a test can swap it between two requests.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DisplayMediaRequest, PermissionDetails, PlatformSession } from "../platform/session.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import { createSessionSecurity } from "./session-security.ts";

/**
 * The query is there to be missing from the logged address later.
 */
const app = "http://localhost:5173/desktop?box=a";
/**
 * Each call makes a distinct object, which matters because the main page is recognised by
 * identity.
 */
const page = () => ({ on: vi.fn() }) as unknown as PlatformWebContents;
const warn = vi.spyOn(console, "warn");
// The reset clears earlier calls, and the return value keeps the console quiet. `void` keeps the
// mock from being returned: Vitest would run a returned function as cleanup.
beforeEach(() => void warn.mockReset().mockReturnValue());

function setUp() {
  const contents = page();
  const state = { mainWindow: { isDestroyed: () => false, webContents: contents } };
  const showDesktopContextMenu = vi.fn();
  const security = createSessionSecurity({
    getMainWindow: () => state.mainWindow,
    runtimeProfile: "dev",
    showDesktopContextMenu,
  });
  const handlers: Record<string, (...args: never[]) => unknown> = {};
  const keep = (name: string) => (handler: never) => {
    handlers[name] = handler;
  };
  security.configureDesktopSessionSecurity({
    setPermissionCheckHandler: keep("check"),
    setPermissionRequestHandler: keep("request"),
    setDisplayMediaRequestHandler: keep("capture"),
  } as unknown as PlatformSession);
  // Returns the answer given to the callback, or undefined if it was never called, which fails a
  // comparison with false too.
  const request = (asking: PlatformWebContents, permission: string, details?: Partial<PermissionDetails>) => {
    const callback = vi.fn();
    (handlers.request as (...args: unknown[]) => void)(asking, permission, callback, details);
    return callback.mock.lastCall?.[0];
  };
  return { contents, handlers, request, security, showDesktopContextMenu, state };
}

test("only the main window's current page gets the microphone", () => {
  const { contents, request, state } = setUp();
  const details = { isMainFrame: true, mediaTypes: ["audio"], securityOrigin: app };
  expect(request(contents, "media", details)).toBe(true);
  expect(warn).not.toHaveBeenCalled();
  expect(request(page(), "media", details)).toBe(false);
  // The main window is replaced, so the page that was granted the microphone a moment ago is now
  // refused.
  state.mainWindow = { isDestroyed: () => false, webContents: page() };
  expect(request(contents, "media", { ...details, requestingUrl: app })).toBe(false);
  const fields = { mediaTypes: ["audio"], permission: "media", requestingUrl: "http://localhost:5173/desktop" };
  expect(warn).toHaveBeenLastCalledWith(expect.any(String), "denied permission request", fields);
});

test("a permission request without an address gets only what every page gets", () => {
  const { contents, handlers, request } = setUp();
  // Neither an address nor an origin is given, so the requesting URL is empty and can't be an app
  // page.
  expect(request(contents, "media", { isMainFrame: true, mediaTypes: ["audio"] })).toBe(false);
  expect(request(contents, "geolocation")).toBe(false);
  expect(request(page(), "fullscreen")).toBe(true);
  const check = handlers.check as (...args: unknown[]) => boolean;
  expect(check(contents, "media", undefined, { isMainFrame: true, mediaType: "audio" })).toBe(false);
  expect(check(contents, "media", "http://localhost:5173/", { isMainFrame: true, mediaType: "audio" })).toBe(true);
  // A check may come without a page. Permissions that every page has are still granted.
  expect(check(null, "clipboard-sanitized-write", "", {})).toBe(true);
});

test("screens are never captured and guest pages never attached", () => {
  const { handlers, security, showDesktopContextMenu } = setUp();
  const answer = vi.fn();
  const capture = handlers.capture as (request: Partial<DisplayMediaRequest>, callback: typeof answer) => void;
  // Even the app's own origin and a user gesture don't help.
  capture({ securityOrigin: app, videoRequested: true, userGesture: true }, answer);
  expect(answer).toHaveBeenCalledExactlyOnceWith(null);

  const guarded = page();
  security.guardNewDesktopPage(guarded);
  // Turns the recorded `on` calls into a lookup from event name to listener.
  const listeners = Object.fromEntries(
    vi.mocked(guarded.on).mock.calls as unknown as [string, (...a: unknown[]) => void][],
  );
  const event = { preventDefault: vi.fn() };
  listeners["will-attach-webview"]!(event, {}, { src: "https://guest.example/a?token=1" });
  expect(event.preventDefault).toHaveBeenCalled();
  expect(warn.mock.lastCall?.[2]).toEqual({ src: "https://guest.example/a" });
  const params = { x: 1 };
  listeners["context-menu"]!({}, params);
  expect(showDesktopContextMenu).toHaveBeenCalledWith(guarded, params);
});
