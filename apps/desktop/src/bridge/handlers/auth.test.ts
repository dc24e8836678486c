/*
 * Tests browser sign-in and token storage from the page's side of the bridge down to fake
 * components. The fake sign-ins stay pending, so each test decides when one is replaced, cancelled
 * or finished, and then checks what the page gets back and what happens to the window. The control
 * plane's address is also checked by calling its function directly.
 */
import { expect, test, vi } from "vitest";
import type { DesktopBrowserSignIn } from "../../sign-in/browser-sign-in.ts";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";
import { normalizeDesktopAuthControlPlaneUrl } from "./auth-requests.ts";

/**
 * The blanks around the first key show that keys are trimmed: the attempt is expected to carry
 * "token".
 */
const keys = { tokenStorageKey: " token ", refreshTokenStorageKey: "refresh" };

/** Browser sign-ins that end when the test says so, or when they are cancelled. */
function openSignIns() {
  const attempts: (DesktopBrowserSignIn & { finish(): void })[] = [];
  const signInWithDesktopBrowser = (signIn: DesktopBrowserSignIn) => {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // Whichever comes first, the abort or finish, settles the promise, and the other then has no
    // effect.
    signIn.signal?.addEventListener("abort", () => reject(new Error("Desktop sign-in canceled.")));
    attempts.push({ ...signIn, finish: resolve });
    return promise;
  };
  const showMainWindow = vi.fn();
  const reloadWindow = vi.fn();
  const bridge = openBridge({
    components: {
      browserSignIn: {
        resolveDesktopControlPlaneBaseUrl: () => "https://api.example/",
        signInWithDesktopBrowser,
      },
      externalOpener: { openValidatedExternalUrlOrThrow: async () => {} },
      windows: { reloadWindow, showMainWindow },
    },
  });
  return { attempts, desktopAuth: bridge.load().desktopAuth, page: bridge.page, reloadWindow, showMainWindow };
}

test("a newer sign-in replaces the older, and the page can ask for the address that the browser shows", async () => {
  const { attempts, desktopAuth, reloadWindow, showMainWindow } = openSignIns();
  // A blank address counts as none, so this attempt gets the default base URL instead of an error.
  const first = desktopAuth.signInWithBrowser({ ...keys, controlPlaneUrl: " " });
  // Starts while the first is still pending, which aborts the first.
  const second = desktopAuth.confirmManagedEnvironmentWithBrowser(keys);
  await expect(first).rejects.toThrow("Desktop sign-in canceled.");
  expect(attempts).toMatchObject([
    { provider: "google", baseUrl: "https://api.example/", tokenStorageKey: "token" },
    { provider: "google-managed-environment-confirmation" },
  ]);

  expect(await desktopAuth.getSignInBrowserUrl()).toBeNull();
  // The replaced attempt can still open an address, but the page must not be offered it.
  await attempts[0]!.openExternal("https://id.example/old");
  await attempts[1]!.openExternal("https://id.example/new");
  expect(await desktopAuth.getSignInBrowserUrl()).toBe("https://id.example/new");

  attempts[1]!.finish();
  await second;
  expect(showMainWindow).toHaveBeenCalledOnce();
  // The page still shows the document that asked, so it needs no reload.
  expect(reloadWindow).not.toHaveBeenCalled();
  expect(await desktopAuth.getSignInBrowserUrl()).toBeNull();
  expect(await desktopAuth.cancelSignInWithBrowser()).toBe(false);
});

test("a page that was reloaded during a sign-in learns who has signed in", async () => {
  const { attempts, desktopAuth, page, reloadWindow } = openSignIns();
  const signIn = desktopAuth.signInWithBrowser(keys);
  // Navigates before the sign-in ends, so the document that asked is gone by the time the handler
  // compares the two.
  page.emit("did-navigate");
  attempts[0]!.finish();
  await signIn;
  expect(reloadWindow).toHaveBeenCalledOnce();
});

test("a cancelled sign-in is over at once", async () => {
  const { desktopAuth } = openSignIns();
  const signIn = desktopAuth.signInWithBrowser(keys);
  // Attached before the cancellation, so that the rejection finds a handler when it comes.
  const refused = expect(signIn).rejects.toThrow("Desktop sign-in canceled.");
  expect(await desktopAuth.cancelSignInWithBrowser()).toBe(true);
  // The first cancellation clears the attempt at once, without waiting for its promise to reject.
  expect(await desktopAuth.cancelSignInWithBrowser()).toBe(false);
  await refused;
});

test.each([
  ["https://other.example/api//?a=1#b", "https://other.example/api"],
  [" http://other.example ", "http://other.example/"],
])("the control plane's address %j becomes %s", (value, url) => {
  expect(normalizeDesktopAuthControlPlaneUrl(value)).toBe(url);
});

test("an address with very many slashes does not hold the client up", () => {
  // A pattern that tried the run again from each of its slashes would take about 150,000² / 2, or
  // 11 billion, steps. The slashes stay because they don't end the path.
  const url = `https://other.example${"/".repeat(150_000)}api`;
  // Compared to a boolean, so that a failure doesn't print two addresses of 150,000 characters.
  expect(normalizeDesktopAuthControlPlaneUrl(url) === url).toBe(true);
});

type Auth = DesktopPageObjects["desktopAuth"];

// In the row with a number, the key is wrong too: the error about the value shows that the value
// is checked first.
test.each<[string, (auth: Auth) => unknown, unknown]>([
  ["a blank value", (auth) => auth.setTokenStorageItem(" key ", " "), [["authStorage.setItem", "key", " "]]],
  [
    "a number, whatever its key",
    (auth) => auth.setTokenStorageItem("", 5 as never),
    "Invalid desktop auth storage value.",
  ],
  [
    "a control plane without HTTP",
    (auth) => auth.signInWithBrowser({ ...keys, controlPlaneUrl: "ftp://other.example" }),
    "Invalid desktop auth control plane URL.",
  ],
  ["a blank key", (auth) => auth.getTokenStorageItem(" "), "Invalid desktop auth storage key."],
])("checks what pages send: %s", async (_input, call, outcome) => {
  expect(await reachedBy(({ desktopAuth }) => call(desktopAuth))).toEqual(outcome);
});
