import { type EventEmitter, once } from "node:events";
import type { AddressInfo } from "node:net";
import { createServer } from "node:tls";
import type { WebContents } from "@orvane/shell/browser/contents/web-contents";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { startTestBrowser } from "../../../../../tools/shell/src/browser/testing/start-test-browser.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { createDesktopPasskeyExecutor, type DesktopPasskeyExecutorDeps } from "./create-desktop-passkey-executor.ts";

/** Sites that the browser has contacted over the network. None of them answers. */
const asked = new Set<string>();
const network = createServer({
  SNICallback(site, answer) {
    asked.add(site);
    answer(new Error("Nobody is here."));
  },
}).listen(0, "127.0.0.1");
await once(network, "listening");
afterAll(() => network.close());

const { port } = network.address() as AddressInfo;
const { browser } = startTestBrowser({ switches: [`--host-resolver-rules=MAP * 127.0.0.1:${port}`] });
const origin = "https://login.shop.example:8443";
const challenge = Buffer.alloc(32, 7).toString("base64url");
const CREATE = {
  ...{ challenge, rp: { id: "shop.example", name: "Shop" }, user: { id: "AQID", name: "mira", displayName: "Mira" } },
  ...{ pubKeyCredParams: [{ type: "public-key", alg: -7 }], authenticatorSelection: { residentKey: "required" } },
};

function open({ getParentWindow }: Pick<DesktopPasskeyExecutorDeps, "getParentWindow"> = {}) {
  const partitions: string[] = [];
  const cleared = vi.fn();
  const lines: string[] = [];
  const executor = createDesktopPasskeyExecutor({
    BrowserWindow: browser.BrowserWindow,
    ...(getParentWindow && { getParentWindow }),
    log: (line) => lines.push(line),
    session: {
      fromPartition(name) {
        partitions.push(name);
        const session = browser.session.fromPartition(name);
        return Object.assign(session, { clearStorageData: async () => void cleared(name) });
      },
    },
  });
  return { ...executor, partitions, cleared, lines };
}

const ask = (operation: "create" | "get", options: object = { challenge }) => ({
  id: "p1",
  ...{ origin, operation, optionsJson: JSON.stringify(options) },
});

/** The window that has just opened, once its page accepts clicks. */
async function shown(parent?: PlatformWindow) {
  const window = await vi.waitFor(() => {
    const found = browser.BrowserWindow.getAllWindows().find((each) => each !== parent);
    expect(found?.isVisible()).toBe(true);
    return found!;
  });
  onTestFinished(() => void (window.isDestroyed() || window.destroy()));
  const page = window.webContents;
  const { input } = page as unknown as WebContents;
  const read = (code: string) => page.executeJavaScript(code);
  await vi.waitFor(async () => expect(await read("document.body.className")).not.toContain("arming"));
  return {
    window,
    read,
    /** `time` is when the person clicked, if the click reaches the page only now. */
    async press(id: string, time?: number) {
      const place = await read(`(() => {
        const { x, y } = document.getElementById("${id}").getBoundingClientRect();
        return { x: x + 9, y: y + 9 };
      })()`);
      if (time === undefined) return input.click(place);
      for (const type of ["mousePressed", "mouseReleased"]) {
        await input.mouse({ type, ...place, button: "left", clickCount: 1, timestamp: time / 1000 });
      }
    },
  };
}

test("a person makes a passkey for a site and signs in with it, and no window or session data is left", async () => {
  const { authenticate, cleared, partitions } = open();
  const ids = [];
  for (const [operation, options] of [
    ["create", CREATE],
    ["get", { challenge, rpId: "shop.example" }],
  ] as const) {
    const result = authenticate({ prompt: ask(operation, options) });
    const { press, read } = await shown();
    expect(await read("[location.origin, isSecureContext, document.querySelector('.origin').textContent]")).toEqual([
      origin,
      true,
      origin,
    ]);
    // Clicks by scripts don't count.
    await read(`document.getElementById("passkey-approve").click()`);
    expect(await read(`document.getElementById("passkey-status").textContent`)).toBe("");
    await press("passkey-approve");
    ids.push(JSON.parse(((await result) as { credentialJson: string }).credentialJson).id);
  }
  expect(ids[0]).toBe(ids[1]);
  expect(browser.BrowserWindow.getAllWindows()).toEqual([]);
  expect(new Set(partitions).size).toBe(2);
  expect(cleared.mock.calls.flat()).toEqual(partitions);
  const { protocol } = browser.session.fromPartition(partitions[0]!);
  expect(() => protocol.unhandle("https")).toThrow();
});

test("a person chooses between the accounts of a security key", async () => {
  const { authenticate, partitions } = open();
  const result = authenticate({ prompt: ask("get") });
  const { press, read, window } = await shown();
  expect(await read("document.querySelector('p').textContent")).toBe("Continue with a security key for:");
  const key = browser.session.fromPartition(partitions[0]!) as unknown as EventEmitter;
  const offer = (...accounts: object[]) =>
    new Promise((resolve) => key.emit("select-webauthn-account", {}, { accounts }, resolve));

  expect(await offer({ credentialId: "only" })).toBe("only");
  const chosen = offer({ credentialId: "a", name: "mira" }, { credentialId: "b", name: "tomás" });
  await vi.waitFor(async () => expect(await read("document.activeElement.textContent")).toBe("mira"));
  await read("document.activeElement.nextElementSibling.id = 'second'");
  await press("second");
  expect(await chosen).toBe("b");
  const unanswered = offer({ credentialId: "a" }, { credentialId: "b" });
  window.close();
  expect([await unanswered, await result]).toEqual([null, { status: "failed", reason: "cancelled" }]);
});

type Shown = Awaited<ReturnType<typeof shown>>;

test.each<[string, string, object, (page: Shown, question: AbortController) => unknown]>([
  ["the person cancels", "cancelled", {}, ({ press }) => press("passkey-cancel")],
  ["the person closes the window", "cancelled", {}, ({ window }) => window.close()],
  ["the machine takes it back", "cancelled", {}, (_page, question) => question.abort()],
  ["the person has no passkey there", "cancelled", {}, ({ press }) => press("passkey-approve")],
  ["it asks for passkeys of another site", "failed", { rpId: "bank.example" }, ({ press }) => press("passkey-approve")],
  ["it asks for passkeys of all sites", "failed", { rpId: "example" }, ({ press }) => press("passkey-approve")],
  ["its options are invalid", "failed", { allowCredentials: 7 }, ({ press }) => press("passkey-approve")],
  ["its page crashes", "failed", {}, ({ window }) => void window.loadURL("chrome://crash").catch(() => {})],
])("a prompt ends without a passkey when %s", async (_name, reason, options, act) => {
  const { authenticate, cleared } = open();
  const question = new AbortController();
  const prompt = { ...ask("get", { challenge, ...options }), origin: "https://new.example" };
  const result = authenticate({ prompt, signal: question.signal });
  await act(await shown(), question);
  expect(await result).toEqual({ status: "failed", reason });
  expect([browser.BrowserWindow.getAllWindows(), cleared.mock.calls.length]).toEqual([[], 1]);
  expect(["bank.example", "example"].filter((site) => asked.has(site))).toEqual([]);
});

test.each<[string, boolean, (page: Shown, question: AbortController) => unknown]>([
  ["agrees", true, ({ press }) => press("passkey-enable-approve")],
  [
    "was already clicking when the window opened",
    false,
    async ({ press, read }) => {
      await press("passkey-enable-approve", Number(await read("performance.timeOrigin")));
      await press("passkey-enable-cancel");
    },
  ],
  ["says not now", false, ({ press }) => press("passkey-enable-cancel")],
  ["hasn't answered when the question is withdrawn", false, (_page, question) => question.abort()],
])("asks whether passkeys may be used, and the person %s", async (_name, answer, act) => {
  const { confirmEnable, partitions } = open();
  const question = new AbortController();
  const result = confirmEnable({ signal: question.signal });
  const page = await shown();
  await page.read(`document.getElementById("passkey-enable-approve").click()`);
  await act(page, question);
  expect(await result).toBe(answer);
  expect([browser.BrowserWindow.getAllWindows(), partitions]).toEqual([[], []]);
});

test("a question opens over the workbench, with the same zoom", async () => {
  const main = new browser.BrowserWindow({ x: 100, y: 50, width: 1200, height: 800 });
  onTestFinished(() => main.destroy());
  await main.loadURL("data:text/html,workbench");
  main.webContents.zoomFactor = 1.5;
  const result = open({ getParentWindow: () => main }).confirmEnable();
  const { window } = await shown(main);
  expect([window.getBounds(), window.webContents.zoomFactor]).toEqual([
    { x: 325, y: 122, width: 750, height: 540 },
    1.5,
  ]);
  window.close();
  expect(await result).toBe(false);
});

test("a prompt that is invalid or already withdrawn opens no window", async () => {
  const { authenticate, confirmEnable, partitions } = open();
  const signal = AbortSignal.abort();
  expect(await authenticate({ prompt: ask("get"), signal })).toMatchObject({ reason: "cancelled" });
  expect(await authenticate({ prompt: { ...ask("get"), origin: "http://shop.example" } })).toMatchObject({
    reason: "failed",
  });
  expect(await confirmEnable({ signal })).toBe(false);
  expect([browser.BrowserWindow.getAllWindows(), partitions]).toEqual([[], []]);
});
