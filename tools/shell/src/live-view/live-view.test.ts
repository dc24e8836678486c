/*
 * Starts the fixture app as a separate client for each test and mostly works it through its live
 * page in a browser. Input on that page travels over the socket to the client, and the tests then
 * wait for an effect at the far end: a log line, a document title, an input's value or a canvas
 * pixel. Nearly everything is asynchronous, so steps wait or poll before the next one builds on
 * them. The last test speaks HTTP and WebSocket directly, to check who is let in.
 */
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer as createHttpServer, request } from "node:http";
import { type AddressInfo, connect, createServer } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { startDesktop } from "../driver.ts";
import { openLiveView } from "./testing/open-live-view.ts";

const appDir = join(import.meta.dirname, "../fixture");

test("a person uses the client on its live page, through a restart and until it quits", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true });
  mkdirSync(join(desktop.home, "Projects/harbor-api"), { recursive: true });
  // Declared after `desktop`, so it is disposed of first: the visit ends before its client does.
  await using visit = await openLiveView(desktop);
  const { page } = visit;
  const { page: id } = await desktop.waitFor(({ windows }) => windows[0]);
  // Compares the whole value, so lost, doubled or reordered characters fail too. The text goes
  // into a quoted string in the script and must not contain double quotes.
  const typed = (text: string) => desktop.waitForPage(id, `document.querySelector("input").value === "${text}"`);

  await visit.click(id, "input");
  await page.keyboard.type("Größe 1+1");
  await typed("Größe 1+1");
  // On Windows, a dead key that doesn't combine with the next key is typed together with it.
  const keyboard = await page.context().newCDPSession(page);
  // The two raw key events carry no text. Only the `char` events do, so exactly `'t` has to be
  // added to the field.
  for (const event of [
    { type: "rawKeyDown", key: "Dead" },
    { type: "rawKeyDown", key: "t" },
    { type: "char", text: "'" },
    { type: "char", text: "t" },
  ] as const) {
    await keyboard.send("Input.dispatchKeyEvent", event);
  }
  await typed("Größe 1+1't");
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Control+C");
  // Polls because the copy takes a detour: the client's page fills the client's clipboard, the
  // stage notices that on a later look, and only then is the live page told.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("Größe 1+1't");
  // Each shortcut gets its own text, so what the first one pasted can't pass for the result of the
  // second.
  for (const keys of ["Control+V", "Shift+Insert"]) {
    await page.evaluate((text) => navigator.clipboard.writeText(text), `from elsewhere by ${keys}`);
    await page.keyboard.press("Control+A");
    await page.keyboard.press(keys);
    await typed(`from elsewhere by ${keys}`);
  }
  await page.evaluate(() => navigator.clipboard.writeText("from elsewhere by menu"));
  await visit.chooseMenuItem("Try", "Paste");
  await desktop.waitForLog("pasted from elsewhere by menu");
  const { id: windowId } = (await desktop.controls.state()).windows[0]!;
  await desktop.controls.copyPicture((await desktop.picture(windowId)).toString("base64"));
  // Gives undefined while the clipboard is empty, which lets the poll go on instead of throwing.
  const copiedTypes = () => page.evaluate(async () => (await navigator.clipboard.read())[0]?.types);
  await expect.poll(copiedTypes).toEqual(["image/png"]);
  await desktop.controls.copyText("older");
  // Expects exactly one type: the text must replace the picture, not join it.
  await expect.poll(copiedTypes).toEqual(["text/plain"]);
  await page.locator("canvas").evaluate(async (canvas: HTMLCanvasElement) => {
    const picture = new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob!)));
    await navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]);
  });
  await visit.chooseMenuItem("Try", "Paste");
  // The client's clipboard last held the text "older", so a picture there can only have come from
  // the browser's clipboard.
  await desktop.waitFor(({ clipboard }) => clipboard.hasPicture);

  // The accelerator of the menu item "Ask".
  await page.keyboard.press("Control+Shift+A");
  await page.getByRole("dialog", { name: "Tell everyone?" }).getByRole("button", { name: "Yes" }).click();
  await page.getByRole("button", { name: "Reply" }).click();
  await desktop.waitForLog("notification action 0");

  // Takes the keyboard all the way through the menu to an item that opens the folder dialog, whose
  // options the next line awaits.
  for (const keys of ["F10", "Escape", "Alt", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(keys);
  await page.getByRole("option", { name: "Projects" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("option", { name: "harbor-api" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("This folder is empty.").waitFor();
  // Goes back up from the empty folder to "Projects". The option has to be there again before
  // ArrowDown can select it.
  await page.keyboard.press("ArrowLeft");
  await page.getByRole("option", { name: "harbor-api" }).waitFor();
  await page.keyboard.press("ArrowDown");
  await page.getByRole("button", { name: "Open", exact: true }).click();
  await desktop.waitForLog(`chosen ${desktop.home}/Projects/harbor-api`);

  // The names are in the order in which the dialog lists them, with "plan.txt" between the two
  // that are clicked later.
  for (const name of ["notes.txt", "plan.txt", "todo.txt"]) writeFileSync(join(desktop.home, name), "");
  await visit.click(id, "button", "Attach");
  // The second click of a double click on "Attach" hits the dialog, and must select nothing.
  await page.getByRole("option", { name: "Projects" }).hover();
  // A `clickCount` of 2 without a first click imitates the tail of a double click that began
  // elsewhere.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // This file is in the home folder, so finding it also shows that the stray click hasn't opened
  // "Projects".
  await page.getByRole("option", { name: "notes.txt" }).dblclick();
  await desktop.waitForPage(id, `document.title === "notes.txt"`);
  await visit.click(id, "button", "Attach");
  await page.getByRole("option", { name: "todo.txt" }).click();
  // Extends the selection upwards, from the last file to the first. "plan.txt" is never clicked,
  // and the title still has to list all three from top to bottom.
  await page.getByRole("option", { name: "notes.txt" }).click({ modifiers: ["Shift"] });
  await page.getByRole("button", { name: "Open", exact: true }).click();
  await desktop.waitForPage(id, `document.title === "notes.txt, plan.txt, todo.txt"`);

  for (const _time of ["once", "again"]) await visit.chooseMenuItem("Try", "Browse");
  // After the person has gone back to the client, closing one browser window doesn't focus another.
  await page.getByRole("region", { name: "notes.txt" }).locator(".title").dispatchEvent("mousedown");
  await visit.chooseMenuItem("Try", "Look up");
  await page.getByRole("region", { name: "Lexicon" }).waitFor();
  // "Close" goes to the focused window of the personal browser if there is one, while other menu
  // items first hand the focus back to the client.
  await visit.chooseMenuItem("Try", "Close Window");
  await page.getByRole("button", { name: "Elsewhere" }).click();
  const elsewhere = page.getByRole("region", { name: "Elsewhere" });
  // Puts the pointer in place before F10 opens the menu, so that both presses below land on the
  // button without another move.
  await elsewhere.getByRole("button", { name: "Close" }).hover();
  await page.keyboard.press("F10");
  // The first click closes the menu, the second one the window.
  for (const clickCount of [1, 2]) {
    // The second press counts as part of a double click, and here, unlike in the dialog above, it
    // must take effect.
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  }
  await elsewhere.waitFor({ state: "detached" });

  await page.getByRole("button", { name: "This computer" }).click();
  await page.getByRole("menuitem", { name: "Dark theme" }).click();
  await desktop.waitForLog("dark true");

  // A window that is larger than the screen is maximised, and can be made smaller.
  await page.setViewportSize({ width: 600, height: 400 });
  const window = page.getByRole("region", { name: "notes.txt" });
  await window.getByRole("button", { name: "Restore" }).click();
  await window.getByRole("button", { name: "Maximize" }).waitFor();
  expect((await window.boundingBox())!.width).toBeLessThan(600);

  // Tries to take the port during the restart, on both addresses of "localhost": the page would send its secret to any
  // program that got it.
  const port = Number(new URL(visit.address).port);
  // `listen` fails while the client holds the port. The empty error handler keeps that from ending
  // the test, and the interval simply tries again. A server that once succeeds stays listening, so
  // the check after the restart can't miss it.
  const thieves = ["127.0.0.1", "::1"].map((host) => ({ host, server: createServer().on("error", () => {}) }));
  const stealing = setInterval(() => {
    for (const { host, server } of thieves) if (!server.listening) server.listen(port, host);
  }, 10);
  onTestFinished(() => clearInterval(stealing));
  // Starts waiting before the restart is chosen, since the page might otherwise load before anyone
  // listens for it.
  const comesBack = page.waitForEvent("load");
  await visit.chooseMenuItem("Try", "Restart");
  await desktop.relaunched();
  await comesBack;
  expect(thieves.filter(({ server }) => server.listening)).toEqual([]);
  await visit.chooseMenuItem("Try", "Quit");
  await page.getByRole("heading", { name: "Fixture has quit" }).waitFor();
  expect(await desktop.leftProcesses()).toEqual([]);
});

test("a person drops and pastes files from their own computer", async () => {
  // The plain C locale makes the file name below a harder case: its letters beyond ASCII have to
  // survive on a client whose environment doesn't announce UTF-8.
  await using desktop = await startDesktop({ appDir, isAttended: true, env: { LC_ALL: "C" } });
  await using visit = await openLiveView(desktop);
  const { page: id } = await desktop.waitFor(({ windows }) => windows[0]);
  // Without the `dragover` handler, the browser would refuse the drop. The final `0` makes the
  // script's value a plain number instead of the function just assigned.
  await desktop.controls.evaluate(
    id,
    `document.ondragover = (event) => event.preventDefault();
    document.ondrop = document.onpaste = async (event) => {
      event.preventDefault();
      const [file] = (event.dataTransfer ?? event.clipboardData).files;
      document.title = event.type + " " + file.name + " " + await file.text();
    }; 0`,
  );
  const canvas = visit.page.locator(`canvas[data-page="${id}"]`);
  for (const [target, type, data] of [
    [canvas, "drop", "dataTransfer"],
    [visit.page.locator("#keys"), "paste", "clipboardData"],
  ] as const) {
    await target.evaluate(
      (element, [type, data]) => {
        const given = new DataTransfer();
        // The name ends an upload's address, where an unencoded `?` would start the query and cut
        // it short.
        given.items.add(new File(["text"], "Größe?.txt"));
        const Kind = type === "drop" ? DragEvent : ClipboardEvent;
        const { x, y } = element.getBoundingClientRect();
        // A real paste by keyboard begins with this event. A scripted one triggers no paste by
        // itself, so the paste event has to follow separately.
        element.dispatchEvent(new KeyboardEvent("keydown", { ctrlKey: true, code: "KeyV", key: "v", keyCode: 86 }));
        element.dispatchEvent(new Kind(type, { [data]: given, clientX: x + 9, clientY: y + 9 } as object));
      },
      [type, data] as const,
    );
    // The title starts with the event's type, so the result of the drop can't satisfy the wait for
    // the paste.
    await desktop.waitForPage(id, `document.title === "${type} Größe?.txt text"`);
  }

  writeFileSync(join(desktop.home, "notes.txt"), "text");
  // The page shows the first file it is given. `tmp` comes first here, so the title can only name
  // "notes.txt" if `tmp` was left out.
  const files = [join(desktop.home, "tmp"), join(desktop.home, "notes.txt")];
  const browser = await visit.page.context().newCDPSession(visit.page);
  const { x, y } = (await canvas.boundingBox())!;
  // Drags through the browser's own input path, unlike the scripted events above, which allows
  // real paths to be given.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items: [], files, dragOperationsMask: 1 };
    await browser.send("Input.dispatchDragEvent", { type, x: x + 9, y: y + 9, data });
  }
  await desktop.waitForPage(id, `document.title === "drop notes.txt text"`);
});

test("on a Mac, Control makes a click a right click, and the browser's Edit menu can paste", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true });
  await using visit = await openLiveView(desktop);
  const { page } = visit;
  const { page: id } = await desktop.waitFor(({ windows }) => windows[0]);
  // Takes effect only on the next load, hence the reload.
  await page.addInitScript(`Object.defineProperty(navigator, "platform", { value: "MacIntel" })`);
  await page.reload();

  await desktop.controls.evaluate(id, `oncontextmenu = () => { document.title = "Right click"; }; 0`);
  // The browser itself sends a left click with Control held. Turning it into a right click is up
  // to the live page.
  await page.locator("canvas").click({ position: { x: 9, y: 99 }, modifiers: ["Control"] });
  await desktop.waitForPage(id, `document.title === "Right click"`);

  await visit.click(id, "input");
  await page.locator("#keys").evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "from elsewhere");
    // No key event comes first, which is how a paste from the browser's menu differs from one by
    // Control+V.
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  });
  await desktop.waitForPage(id, `document.querySelector("input").value === "from elsewhere"`);
});

test("a page is still shown after several reloads", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true });
  await using visit = await openLiveView(desktop);
  const { page: id } = await desktop.waitFor(({ windows }) => windows[0]);
  const readCorner = (canvas: HTMLCanvasElement) => [...canvas.getContext("2d")!.getImageData(2, 2, 1, 1).data];

  for (const red of [100, 200]) {
    // The timeout lets `evaluate` return before the reload destroys the context it runs in.
    await desktop.controls.evaluate(id, "setTimeout(() => location.reload())");
    // In the second round, the background set in the first one tells the old document from the
    // new.
    await desktop.waitForPage(id, `document.readyState === "complete" && !document.body.style.background`);
    // The two rounds use different reds, so a picture left over from before the reload can't pass.
    await desktop.controls.evaluate(id, `document.body.style.background = "rgb(${red} 0 0)"; 0`);
    await expect.poll(() => visit.page.locator("canvas").evaluate(readCorner)).toEqual([red, 0, 0, 255]);
  }
});

test("the last picture of a page shows the end of a transition", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true });
  await using visit = await openLiveView(desktop);
  const { page: id } = await desktop.waitFor(({ windows }) => windows[0]);
  const readCorner = (canvas: HTMLCanvasElement) => [...canvas.getContext("2d")!.getImageData(2, 2, 1, 1).data];

  await desktop.controls.evaluate(id, `document.body.style = "background: #000; transition: background 120ms"; 0`);
  await expect.poll(() => visit.page.locator("canvas").evaluate(readCorner)).toEqual([0, 0, 0, 255]);
  // Each value differs from the one before, so each step starts a transition. If the picture of
  // its end were not sent, the canvas would stay at a colour in between and the poll would time
  // out.
  for (const red of [100, 200, 0, 100, 200]) {
    await desktop.controls.evaluate(id, `document.body.style.background = "rgb(${red} 0 0)"; 0`);
    await expect.poll(() => visit.page.locator("canvas").evaluate(readCorner)).toEqual([red, 0, 0, 255]);
  }
});

test("the page of a killed client sends nothing to a program that takes the port, and ignores it", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true });
  await using visit = await openLiveView(desktop);
  const { address, page } = visit;
  // Another test's client could take the killed client's port. The tunnel's port stays with this test.
  const tunnel = createServer((socket) => {
    // Passes bytes both ways between browser and client. The empty callback takes the error that
    // arises when the client is killed.
    pipeline(socket, connect(Number(new URL(address).port), "127.0.0.1"), socket, () => {});
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void tunnel.close());
  await once(tunnel, "listening");
  await page.goto(Object.assign(new URL(address), { port: (tunnel.address() as AddressInfo).port }).href);
  await page.locator("canvas").waitFor();
  // SIGKILL can't be caught, so the client has no chance to tell the page that it has ended.
  process.kill((await desktop.controls.state()).app.pid, "SIGKILL");
  await desktop.exited;

  const heard: string[] = [];
  // Hears plain requests, such as uploads. WebSocket handshakes are upgrades and don't come here,
  // so reconnecting adds nothing to `heard`.
  const server = createHttpServer(({ method, url }, response) => {
    heard.push(`${method} ${url}`);
    response.end();
  });
  const sockets = new WebSocketServer({ server });
  sockets.on("connection", (socket) => socket.on("message", (data) => heard.push(String(data))));
  onTestFinished(() => server.closeAllConnections());
  // Hands the tunnel's new connections straight to the other server, which never listens on a port
  // itself. To the page, another program now answers at the same address.
  tunnel.removeAllListeners("connection").on("connection", (socket) => void server.emit("connection", socket));

  const [socket] = await once(sockets, "connection");
  // Typing would be sent over the socket and the pasted file as an upload, so between them they
  // try both ways out.
  await page.keyboard.type("password");
  await page.locator("#keys").evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["key"], "key.pem"));
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  });
  // A well-formed message, but the mark hasn't come first, so the page must not take this for its
  // client.
  socket.send(JSON.stringify({ scene: {}, run: 0 }));
  // The page keeps reconnecting until it finds its own client.
  await once(sockets, "connection");
  expect(heard).toEqual([]);
});

test("requests need the right address, and debuggers aren't let in", async () => {
  await using desktop = await startDesktop({ appDir, isAttended: true, env: { ORVANE_SHELL_DEBUGGERS: "" } });
  await desktop.waitForLog("in any browser:");
  // The address is known only from the log, so the wait above has to come first.
  const { href, origin, pathname, port } = new URL(/http:\S+/.exec(desktop.log())![0]);

  const get = (path: string, host: string) =>
    new Promise((resolve, reject) => {
      // The `host` header is set apart from the real destination, which stays this computer.
      // `resume` discards the body so that the connection can finish.
      const asked = request({ port, path, headers: { host } }, (answer) => resolve(answer.resume().statusCode));
      asked.on("error", reject).end();
    });
  for (const host of ["localhost", "127.0.0.1:8080", "[::1]:9000"]) expect(await get(pathname, host)).toBe(200);
  // In turn: no secret path, one that lacks its last character, a way out of the folder, and two
  // foreign host names, one of which merely begins with "localhost".
  for (const [path, host] of [
    ["/", "localhost"],
    [`${pathname.slice(0, -2)}/`, "localhost"],
    [`${pathname}../../serve-live-view.ts`, "localhost"],
    [pathname, "rebound.example"],
    [pathname, "localhost.rebound.example"],
  ]) {
    expect(await get(path!, host!), `${host}${path}`).toBe(404);
  }

  const connect = (from?: string) =>
    new Promise((resolve) => {
      // An error resolves with its message instead of rejecting, so that refusals can be compared
      // like results. Without `from`, no origin is sent at all.
      const socket = new WebSocket(href.replace("http", "ws"), from ? { origin: from } : {});
      socket.once("open", () => resolve("open")).once("error", ({ message }) => resolve(message));
      socket.once("open", () => socket.close());
    });
  expect(await connect(origin)).toBe("open");
  // The last one has an accepted host but the wrong port: the whole origin has to match.
  for (const from of [undefined, "https://elsewhere.example", "http://localhost:1"]) {
    expect(await connect(from)).toContain("404");
  }

  // The client ignores calls until the page has sent the mark back: another user who sends a call and disconnects at
  // once may get past the check of who connects.
  const socket = new WebSocket(href.replace("http", "ws"), { origin });
  onTestFinished(() => socket.terminate());
  const call = (id: number) => socket.send(JSON.stringify({ id, call: "dismissMenu", args: [] }));
  // Goes out before the mark is returned, so it must be dropped without a reply.
  socket.once("open", () => call(1));
  socket.once("message", (mark) => {
    socket.send(String(mark));
    call(2);
  });
  // Skips scenes and other news and takes the first reply. Had the early call been carried out,
  // its reply with id 1 would have come first.
  const answered = new Promise((resolve) => {
    socket.on("message", (news) => /^{"id"/.test(String(news)) && resolve(JSON.parse(String(news))));
  });
  expect(await answered).toEqual({ id: 2 });

  const { page } = await desktop.waitFor(({ windows }) => windows[0]);
  await expect(desktop.controls.inspectorUrl(page)).rejects.toThrow("DESKTOP_CDP_PORT");
});
