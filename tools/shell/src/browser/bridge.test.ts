/*
 * Runs the page bridge end to end: a preload script exposes `desktop` to pages, test code calls it
 * there with `executeJavaScript`, and handlers on `browser.ipcMain` answer. The browser, the
 * preload and the channels `who`, `echo` and `reject` are shared, while each test opens windows of
 * its own. Nothing here removes the channels that a test adds to `browser.ipcMain`, so each test
 * picks new names.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test, vi } from "vitest";
import type { IpcMessageEvent } from "../../../../apps/desktop/src/platform/web-contents.ts";
import type { PlatformWindow, WindowOptions } from "../../../../apps/desktop/src/platform/windows.ts";
import { startTestBrowser } from "./testing/start-test-browser.ts";

/**
 * The memory test needs both switches: exact heap sizes from `performance.memory`, and a `gc`
 * function within pages.
 */
const { browser, serve, writeFile } = startTestBrowser({
  switches: ["--enable-precise-memory-info", "--js-flags=--expose-gc"],
});

/**
 * `early` is asked for while the preload itself runs, so its answer must be there before the
 * page's first script. `later` calls back into the page twice, which tests functions passed as
 * arguments.
 */
const preload = writeFile(
  "preload.js",
  `const { contextBridge, ipcRenderer, webUtils } = require("electron");
  const listeners = new Set();
  ipcRenderer.on("note", (_event, note) => { for (const listener of listeners) listener(note); });
  contextBridge.exposeInMainWorld("desktop", {
    early: ipcRenderer.sendSync("who"),
    invoke: (...args) => ipcRenderer.invoke(...args),
    ask: (...args) => ipcRenderer.sendSync(...args),
    send: (...args) => ipcRenderer.send(...args),
    fail: () => { throw new TypeError("no way"); },
    subscribe: (listener) => { listeners.add(listener); return () => listeners.delete(listener); },
    later: async (tell) => { tell(await tell(1)); return { nested: { when: new Date(5) } }; },
    describe: (value) => Object.prototype.toString.call(value) + (value.name ?? ""),
    pathOf: (file) => webUtils.getPathForFile(file),
  });`,
);

browser.ipcMain.on("who", (event) => {
  // Setting `returnValue` is what lets the paused page go on.
  event.returnValue = {
    url: event.senderFrame?.url,
    isMainFrame: event.senderFrame === event.sender.mainFrame,
    window: browser.BrowserWindow.fromWebContents(event.sender)?.id,
  };
});
// Answers with the list of arguments, so `invoke("echo", "a")` resolves to `["a"]`, and to `[]`
// without arguments.
browser.ipcMain.handle("echo", (_event, ...args) => args);
browser.ipcMain.handle("reject", () => {
  throw new RangeError("too far");
});

function open(options: WindowOptions = {}): PlatformWindow {
  // `options` comes last, so a `webPreferences` in it replaces the default whole, preload
  // included.
  const window = new browser.BrowserWindow({ webPreferences: { preload }, ...options });
  onTestFinished(() => window.destroy());
  return window;
}

test("the bridge is there before the page's own scripts, in the main frame only, whatever the page's policy", async () => {
  // Allows inline scripts and nothing else, so a bridge that needed `eval` or a connection from
  // the page would fail here.
  const policy = `<meta http-equiv="content-security-policy" content="default-src 'none'; script-src 'unsafe-inline'">`;
  const body = `${policy}<script>window.early = desktop.early</script>`;
  const http = await serve("/early", `${body}<iframe src="/inner"></iframe>`);
  const file = writeFile("early.html", body);
  const window = open();

  for (const load of [() => window.loadURL(http), () => window.loadFile(file, { query: { a: "b c" }, hash: "x" })]) {
    await load();
    // Read after loading, since the file's address with its encoded query and hash is known only
    // then.
    const url = window.webContents.getURL();
    expect(await window.webContents.executeJavaScript("early")).toEqual({ url, isMainFrame: true, window: window.id });
  }
  await window.loadURL(await serve("/frames", `<iframe src="/inner"></iframe>`));
  expect(await window.webContents.executeJavaScript("typeof frames[0].desktop")).toBe("undefined");
  // Gives `false` instead of the type if the object isn't frozen, so one comparison checks both.
  expect(await window.webContents.executeJavaScript("Object.isFrozen(desktop) && typeof require")).toBe("undefined");
});

test("values, functions and failures cross between page, bridge and main process", async () => {
  const window = open();
  await window.loadURL(await serve("/values"));
  const run = (code: string) => window.webContents.executeJavaScript(`(async () => { ${code} })()`);

  // The echoed 0 is skipped, so `first` is the object and `second` the bytes. Plain JSON would
  // lose the `undefined`, the date, the bigint and the byte array.
  expect(
    await run(`const [, first, second] = await desktop.invoke("echo", 0, { a: [undefined, new Date(3)], b: 1n }, new Uint8Array([1, 2]));
      return [first.a.length, first.a[1].getTime(), first.b === 1n, second instanceof Uint8Array, second[1]];`),
  ).toEqual([2, 3, true, true, 2]);
  // `later` calls the function with 1, gets 2, and calls it again with 2, hence `[1, 2]`.
  expect(
    await run(`const calls = []; const result = await desktop.later((value) => { calls.push(value); return value + 1; });
      return [calls, result.nested.when.getTime(), desktop.describe(new File(["x"], "x.txt"))];`),
  ).toEqual([[1, 2], 5, "[object File]x.txt"]);
  // A long synchronous request arrives whole. Chromium would cut it if it were sent as the text of a `prompt()`.
  expect(await run(`return desktop.ask("who", "x".repeat(50000)).isMainFrame`)).toBe(true);
  // The answer comes in parts, of which one ends within a character.
  expect(
    await run(`const text = "😀".repeat(50000); const echoed = await desktop.invoke("echo", text, text);
      return echoed.every((it) => it === text)`),
  ).toBe(true);

  // Failing handlers are logged as info, which would clutter the test's output.
  const log = vi.spyOn(console, "info").mockReturnValue();
  // `await` inside `try` catches both a direct throw, as from `fail()`, and a rejected promise.
  const caught = (call: string) => run(`try { await desktop.${call}; } catch (error) { return error.message; }`);
  expect(await caught("fail()")).toBe("no way");
  expect(await caught(`invoke("reject")`)).toBe("Error invoking remote method 'reject': RangeError: too far");
  expect(await caught(`invoke("nobody")`)).toMatch(/'nobody': Error: No handler registered for 'nobody'$/);
  // A function does cross to the bridge, as a reference, and fails only on the way to the main
  // process. The DOM node below already fails between the two worlds.
  expect(await caught(`invoke("echo", () => 1)`)).toBe("An object could not be cloned.");
  expect(await caught(`describe(document.body)`)).toBe("An object could not be cloned.");
  log.mockRestore();
});

test("messages reach a page until it unsubscribes, and handlers for one page come before general ones", async () => {
  const window = open();
  await window.loadURL(await serve("/notes"));
  const { webContents } = window;
  // The final `1` is the script's result, so that no function has to be returned. `notes` and
  // `stop` become globals for the later calls.
  await webContents.executeJavaScript("notes = []; stop = desktop.subscribe((note) => notes.push(note)); 1");
  webContents.send("note", { first: true });
  await vi.waitFor(async () => expect(await webContents.executeJavaScript("notes")).toEqual([{ first: true }]));
  await webContents.executeJavaScript("stop()");
  // Sent before the `invoke` below. Messages keep their order, so once that is answered, this note
  // would have been counted.
  webContents.send("note", "second");
  webContents.ipc.handle("echo", () => "own");
  expect(
    await webContents.executeJavaScript(`desktop.invoke("echo").then((answer) => [answer, notes.length])`),
  ).toEqual(["own", 1]);
});

test("messages that come during a synchronous request reach the page in their order", async () => {
  browser.ipcMain.on("ask", (event) => {
    // The page's `invoke` may arrive in the same moment, and has to be answered first.
    setImmediate(() => {
      // Sent while the page is still paused, so the page has to hold it back.
      event.sender.send("note", "sent");
      event.returnValue = null;
    });
  });
  const window = open();
  await window.loadURL(await serve("/order"));
  // `take` runs for the answer in a promise callback. If both messages were delivered in one task,
  // "sent" would come first.
  const notes = await window.webContents.executeJavaScript(`new Promise((resolve) => {
    const notes = [];
    const take = (note) => notes.push(note) === 2 && resolve(notes);
    desktop.subscribe(take);
    desktop.invoke("echo", "answered").then(([answer]) => take(answer));
    desktop.ask("ask");
  })`);
  expect(notes).toEqual(["answered", "sent"]);
});

test("a page gets the response to its own synchronous request, even if the last page was still waiting", async () => {
  const questions: IpcMessageEvent[] = [];
  browser.ipcMain.on("hold", (event) => void questions.push(event));
  const window = open();
  const body = "<script>answer = desktop.ask('hold')</script>";
  // Not awaited: the load can't end while its script waits for an answer.
  void window.loadURL(await serve("/replaced", body)).catch(() => {});
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  const loaded = window.loadURL(await serve("/asking", body));
  await vi.waitFor(() => expect(questions).toHaveLength(2));
  // Answers the document that is already replaced, while the new one is paused at the same
  // question.
  questions[0]!.returnValue = "first";
  // If the new page took the first page's response, it would go on during this load.
  await open().loadURL(await serve("/meanwhile"));
  questions[1]!.returnValue = "second";
  await loaded;
  expect(await window.webContents.executeJavaScript("answer")).toBe("second");
});

test("a replaced page gets no answer, and one without a bridge script finds nothing of the bridge", async () => {
  const asked = vi.fn();
  const answer = Promise.withResolvers<void>();
  browser.ipcMain.handle("slow", async (event) => {
    asked(event.senderFrame?.url);
    await answer.promise;
    return event.senderFrame === event.sender.mainFrame;
  });
  const window = open();
  const url = await serve("/slow");
  await window.loadURL(url);
  await window.webContents.executeJavaScript(`desktop.invoke("slow").then(() => { answered = true; }); 1`);
  // The request must have arrived before the page is replaced, or the test would prove nothing.
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(url));
  await window.loadURL(await serve("/next"));
  // The handler ends only now, when the document that asked is gone.
  answer.resolve();
  expect(await window.webContents.executeJavaScript(`desktop.invoke("echo").then(() => typeof answered)`)).toBe(
    "undefined",
  );

  const bare = open({ webPreferences: {} });
  await bare.loadURL(url);
  // The bridge's internal names contain a UUID without dashes, which is 32 hexadecimal digits.
  const globals = "Object.getOwnPropertyNames(window).filter((name) => /[0-9a-f]{32}|desktop|ipc/i.test(name))";
  expect(await bare.webContents.executeJavaScript(globals)).toEqual([]);
});

test("ten thousand requests leave no memory behind", async () => {
  const window = open();
  await window.loadURL(await serve("/many"));
  // Each round waits for its 100 requests, so 100 rounds make the ten thousand.
  const ask = (rounds: number) =>
    window.webContents.executeJavaScript(`(async () => {
      for (let round = 0; round < ${rounds}; round++)
        await Promise.all(Array.from({ length: 100 }, (_, i) => desktop.invoke("echo", i, "x".repeat(3000))));
    })()`);
  setFlagsFromString("--expose-gc");
  const measure = async () => {
    // The flag affects only contexts created after it, so `gc` is taken from a new one.
    runInNewContext("gc")();
    // Asynchronous, since a collection within the call also keeps whatever the stack seems to reference.
    const page = await window.webContents.executeJavaScript(
      `gc({ type: "major", execution: "async" }).then(() => performance.memory.usedJSHeapSize)`,
    );
    // Adds both heaps, since either side could keep something.
    return page + process.memoryUsage().heapUsed;
  };
  // Lets one-time allocations happen before the first measurement.
  await ask(3);
  const before = await measure();
  await ask(100);
  // The requests carry 30 million characters in all, so keeping them would exceed this limit.
  expect((await measure()) - before).toBeLessThan(10_000_000);
});
