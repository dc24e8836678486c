/*
 * Tests sessions from the client's side, with pages in a running browser and small local servers
 * that record what reaches them. Tests that set handlers or hooks take a new partition from the
 * shared counter, so nothing they set reaches another test. Handlers go in before the page opens,
 * because permissions are settled and headers added as it loads. Windows and servers are closed
 * when their test finishes. `appEvents` and `requests` belong to the one browser that all the
 * tests share.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PlatformWebContents } from "../../../../apps/desktop/src/platform/web-contents.ts";
import { startTestBrowser } from "./testing/start-test-browser.ts";

const { browser, appEvents, requests, serve } = startTestBrowser({
  switches: ["--use-fake-device-for-media-stream", "--host-resolver-rules=MAP nowhere.example ~NOTFOUND"],
});

/**
 * Raised before each use, so the names begin with "p1". Until the next rise, `lastPartition` still
 * names the current test's partition.
 */
let lastPartition = 0;

async function open(url: string, partition?: string): Promise<PlatformWebContents> {
  const window = new browser.BrowserWindow({ webPreferences: { partition } });
  // Registered before the page loads, so that the window goes away even if loading fails.
  onTestFinished(() => window.destroy());
  await window.loadURL(url);
  return window.webContents;
}

/** Starts a server, which gives a test an origin of its own. */
async function startServer(): Promise<{ url: string; headers: Record<string, unknown>[] }> {
  // The caller gets this very array, which goes on filling as requests arrive. `mark` is undefined
  // for a request without the header.
  const headers: Record<string, unknown>[] = [];
  const server = createServer((request, response) => {
    headers.push({ path: request.url, mark: request.headers["x-mark"] });
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("content-type", "text/html").end("ok");
  });
  // Records the handshake, then drops the connection, so that the page's WebSocket reports an
  // error instead of opening.
  server.on("upgrade", (request, socket) => {
    headers.push({ path: request.url, mark: request.headers["x-mark"] });
    socket.destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // `close` alone would wait for connections that the browser keeps open.
    server.closeAllConnections();
    server.close();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, headers };
}

test("a page's workers start, and requests for their scripts have the client's headers", async () => {
  const server = createServer(({ headers, url }, response) => {
    const isScript = url === "/worker.js";
    response.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    // One body serves as both page and script. A script request without the client's header gets
    // 401, and its worker can't start. The `?.` is for the service worker, whose global scope has
    // no `postMessage`.
    response.writeHead(isScript && !headers["x-mark"] ? 401 : 200).end("self.postMessage?.('started')");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const partition = `p${++lastPartition}`;
  browser.session
    .fromPartition(partition)
    .webRequest.onBeforeSendHeaders({ urls: [`${url}*`] }, (details, callback) =>
      callback({ requestHeaders: { ...details.requestHeaders, "x-mark": "1" } }),
    );
  const page = await open(url, partition);
  const start = "new Promise((resolve) => { new Worker('/worker.js').onmessage = ({ data }) => resolve(data); })";
  expect(await page.executeJavaScript(start)).toBe("started");
  // `ready` resolves only once a service worker is active, so having its script's address proves
  // that it was fetched and started.
  const register = "navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)";
  expect(await page.executeJavaScript(`${register}.then(({ active }) => active.scriptURL)`)).toBe(`${url}worker.js`);
});

test("partitions keep their storage apart and in memory, and can be emptied", async () => {
  const url = await serve("/storage");
  const partition = `p${++lastPartition}`;
  const read = "localStorage.getItem('kept') + document.cookie";
  // Both pages have the same address, so only the partition can keep their storage apart.
  const [own, other] = [await open(url, partition), await open(url)];
  await own.executeJavaScript("localStorage.kept = 1; document.cookie = 'c=1'");
  // The first page reads "1" and "c=1", joined as "1c=1". The second has neither: `getItem` gives
  // null, which joined with no cookies reads "null".
  expect([await own.executeJavaScript(read), await other.executeJavaScript(read)]).toEqual(["1c=1", "null"]);
  expect(own.session).toBe(browser.session.fromPartition(partition));
  // The partition was looked up again just before, yet the app heard of its session only once.
  expect(appEvents.filter(({ args }) => args[0] === own.session)).toHaveLength(1);
  await own.session.clearStorageData();
  // Reads from the page that was open during the clearing, without loading it again.
  expect(await own.executeJavaScript(read)).toBe("null");
});

test("the client's handlers decide which permissions a page gets", async () => {
  const { url } = await startServer();
  const session = browser.session.fromPartition(`p${++lastPartition}`);
  const asked: unknown[] = [];
  // Asked once for each kind of media, as audio and video are separate entries in the list of
  // permissions. Here only audio is granted beforehand.
  session.setPermissionCheckHandler((_contents, permission, _origin, { mediaType }) =>
    permission === "media" ? mediaType === "audio" : false,
  );
  session.setPermissionRequestHandler((contents, permission, callback, { mediaTypes, isMainFrame, requestingUrl }) => {
    // `page` is declared further down. That works because this handler runs only when the page
    // asks for something, by which time it is set.
    asked.push([contents === page, permission, mediaTypes, isMainFrame, requestingUrl]);
    // Grants audio only when asked for alone: audio with video joins to "audio,video".
    // Notifications have no media types, and so are refused.
    callback(mediaTypes?.join() === "audio");
  });
  session.setDisplayMediaRequestHandler(({ frame, videoRequested }, callback) => {
    asked.push(["display", frame === page.mainFrame, videoRequested]);
    callback({});
  });
  // Comes after the handlers are set, since the check handler is asked before the document loads.
  const page = await open(url, `p${lastPartition}`);
  // The final `true` runs the script as if the person had just acted, which `getDisplayMedia`
  // demands. A stream is reported as "stream", any other result as it is, and a failure by its
  // name.
  const use = (call: string) =>
    page.executeJavaScript(`${call}.then((stream) => stream.id ? "stream" : stream, (error) => error.name)`, true);
  expect(await use("navigator.mediaDevices.getUserMedia({ audio: true })")).toBe("stream");
  expect(await use("navigator.mediaDevices.getUserMedia({ video: true })")).toBe("NotAllowedError");
  // Refused whatever the handler calls back with, as there is no screen to capture.
  expect(await use("navigator.mediaDevices.getDisplayMedia({ video: true })")).toBe("NotAllowedError");
  expect(await use("Notification.requestPermission()")).toBe("denied");
  // The screen request appears only through its own handler and never reaches the permission
  // request handler. The notifications entry has undefined media types because those details are
  // added for "media" alone.
  expect(asked).toEqual([
    [true, "media", ["audio"], true, url],
    [true, "media", ["video"], true, url],
    ["display", true, true],
    [true, "notifications", undefined, true, url],
  ]);
});

test("the client can refuse requests, and add headers to some requests and WebSocket handshakes", async () => {
  // Two servers, of which the header hook's patterns name only the first. The second shows what
  // requests look like when the hook doesn't apply.
  const [marked, foreign] = [await startServer(), await startServer()];
  const session = browser.session.fromPartition(`p${++lastPartition}`);
  const socketUrl = marked.url.replace("http", "ws");
  session.webRequest.onBeforeRequest({ urls: ["*://*/no*"] }, (_details, callback) => callback({ cancel: true }));
  session.webRequest.onBeforeSendHeaders(
    { urls: [`${marked.url}*`, `${socketUrl}*`] },
    ({ requestHeaders }, callback) => callback({ requestHeaders: { ...requestHeaders, "x-mark": "1" } }),
  );
  const page = await open(`${marked.url}page`, `p${lastPartition}`);
  // Each socket is awaited until it fails, which it does because the server drops it. So the
  // handshake at the second server is recorded before the fetch that follows.
  const outcome = await page.executeJavaScript(`(async () => {
    for (const url of ["${socketUrl}socket", "${foreign.url.replace("http", "ws")}socket"]) {
      await new Promise((resolve) => { new WebSocket(url).onerror = resolve; });
    }
    await fetch("${foreign.url}foreign", { mode: "no-cors" });
    return fetch("/no").catch((error) => error.name);
  })()`);
  // Comes from the last fetch: "/no" fits the cancelling pattern, and a cancelled request rejects
  // with a TypeError.
  expect(outcome).toBe("TypeError");
  expect(marked.headers.map(({ path, mark }) => `${path} ${mark}`)).toContain("/socket 1");
  // Covers the document as well as the handshake: nothing reached this server without the header.
  expect(marked.headers.filter(({ mark }) => mark !== "1")).toEqual([]);
  // Compares the whole list, so an additional request to the second server would fail the test,
  // too.
  expect(foreign.headers).toEqual([
    { path: "/socket", mark: undefined },
    { path: "/foreign", mark: undefined },
  ]);
});

test("a page reports its document's HTTP status, and that it wants to save a file", async () => {
  const page = await open(await serve("/lists"), `p${++lastPartition}`);
  const heard: unknown[] = [];
  page.on("did-navigate", (_event, url, code) => heard.push([new URL(url).pathname, code]));
  page.session.on("will-download", () => heard.push("download"));
  const file = await serve("/file", (_request, response) =>
    response.writeHead(200, { "content-disposition": "attachment" }).end("text"),
  );
  const gone = await serve("/gone", (_request, response) => response.writeHead(410).end("No more."));
  await page.executeJavaScript(`location.href = ${JSON.stringify(file)}`);
  // The event can come after the script has returned, so the test waits for it. A download
  // replaces no document, hence no "did-navigate" beside it.
  await vi.waitFor(() => expect(heard).toEqual(["download"]));
  await page.loadURL(gone);
  // An error status with a body is still a document: loading it succeeds, and the code arrives
  // with the navigation.
  expect(heard).toEqual(["download", ["/gone", 410]]);
});

test("the main process's own requests go through the pages' network stack", async () => {
  // Resolves with whichever event comes first, since a promise settles only once: a status, a
  // redirect's status and path, or an error's message.
  const ask = (url: string, redirect?: "manual") =>
    new Promise((resolve) => {
      const request = browser.net.request({ url, redirect });
      request.on("response", ({ statusCode }) => resolve(statusCode));
      request.on("redirect", (statusCode, _method, target) => resolve([statusCode, new URL(target).pathname]));
      request.on("error", ({ message }) => resolve(message));
      request.end();
    });
  const moved = await serve("/moved", (_request, response) => response.writeHead(302, { location: "/target" }).end());
  // Sends the headers and a first piece but never ends, so the status has to be reported before
  // the body is complete.
  const failing = await serve("/failing", (_request, response) => {
    response.writeHead(500, { "content-type": "text/html" }).write("never ends");
  });
  const { url: gone } = await startServer();
  expect(await Promise.all([ask(moved, "manual"), ask(moved), ask(failing)])).toEqual([[302, "/target"], 200, 500]);
  // Reads the whole body, so that a connection which breaks after the headers makes it reject.
  const download = async (url: string) => {
    const response = await browser.net.fetch(url, { credentials: "omit", redirect: "manual" });
    return [response.status, (await response.bytes()).length];
  };
  // Bytes of 200 in a row aren't valid UTF-8, so the length would change if the body were turned
  // into text on its way. The header marks it as an attachment, yet it has to arrive as a
  // response.
  const file = await serve("/file", (_request, response) =>
    response.writeHead(200, { "content-disposition": "attachment" }).end(Buffer.alloc(3_000_000, 200)),
  );
  // Promises 9 bytes and sends 4. The connection breaks only in the callback of `write`, after the
  // headers and those bytes were handed over.
  const cut = await serve("/cut", (_request, response) => {
    response.writeHead(200, { "content-length": "9" }).write("half", () => response.destroy());
  });
  expect(await Promise.all([download(file), download(file)])).toEqual([
    [200, 3_000_000],
    [200, 3_000_000],
  ]);
  await expect(download(cut)).rejects.toThrow("net::ERR_CONTENT_LENGTH_MISMATCH");
  await expect(download(moved)).rejects.toThrow("Redirect was cancelled");
  // The pattern needs a digit after the colon, so it skips "http:" and replaces the port. Chromium
  // refuses port 1 by itself, without connecting.
  expect(await ask(gone.replace(/:\d+/, ":1"))).toBe("net::ERR_UNSAFE_PORT");
  // The browser's resolver rule makes this name fail, so the result doesn't depend on the network.
  expect(await ask("http://nowhere.example/")).toBe("net::ERR_NAME_NOT_RESOLVED");

  const hanging = browser.net.request({ url: await serve("/hanging", () => {}) });
  const events = vi.fn();
  hanging.on("response", events);
  hanging.on("error", events);
  hanging.end();
  // Waits until the server has the request, so that `abort` meets one that is under way.
  await vi.waitFor(() => expect(requests).toContain("/hanging"));
  hanging.abort();
  // A full request after the abort gives a late event of the aborted one time to show up before
  // the check.
  expect(await ask(moved)).toBe(200);
  expect(events).not.toHaveBeenCalled();
});

// No server runs at this address: the client's handler provides the document. Passkeys need a
// secure origin and are bound to its host, so the page has to count as the real https: site.
test("the client can answer a session's requests in place of a site, whose passkeys then work", async () => {
  const url = "https://shop.example:8443/";
  // Every visit has a partition of its own, so a passkey found by a later visit can't come from
  // that partition's storage.
  const visit = async (method: "create" | "get", options: string) => {
    const partition = `p${++lastPartition}`;
    const { protocol } = browser.session.fromPartition(partition);
    // Handles the whole scheme, not one site: the page's request to the other host gets the 404
    // from here. If it failed instead, `Promise.all` would reject.
    protocol.handle("https", async (request) =>
      request.url === url ? new Response("here", { headers: { "x-own": "1" } }) : new Response(null, { status: 404 }),
    );
    const page = await open(url, partition);
    const outcome = await page.executeJavaScript(`(async () => {
      const answers = await Promise.all([fetch("/"), fetch("https://elsewhere.example/", { mode: "no-cors" })]);
      const publicKey = { challenge: new Uint8Array(32), ${options} };
      const credential = await navigator.credentials.${method}({ publicKey });
      return [location.origin, answers[0].headers.get("x-own"), credential.id];
    })()`);
    protocol.unhandle("https");
    // With the handler gone, the same address has nobody to answer it, so loading has to fail.
    await expect(page.loadURL(url)).rejects.toThrow("ERR_");
    return outcome;
  };
  const user = '{ id: new Uint8Array([1]), name: "mira", displayName: "Mira" }';
  const pubKeyCredParams = '[{ type: "public-key", alg: -7 }]';
  // A resident key can be found without its id, which the "get" visit relies on, as it names no
  // credential. `rp` has no id and so defaults to the page's host.
  const account = `rp: { name: "Shop" }, user: ${user}, pubKeyCredParams: ${pubKeyCredParams},
    authenticatorSelection: { residentKey: "required" }`;
  await visit("create", account);
  // The second passkey replaces the first one.
  const created = await visit("create", account);
  expect(created).toEqual(["https://shop.example:8443", "1", expect.any(String)]);
  // Equal down to the credential's id, so the passkey offered is the one created last.
  expect(await visit("get", "")).toEqual(created);
});
