/*
 * Drives pages in a test browser the way a person would, with keys, clicks, drops and menu
 * commands, and checks what the page, the client's events and the clipboard then hold. The tests
 * share one browser and its clipboard, while open() gives each a window of its own. Effects that
 * arrive later are polled with vi.waitFor.
 */
import { dirname } from "node:path";
import { PNG } from "pngjs";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ContextMenuParams, FindResult } from "../../../../apps/desktop/src/platform/web-contents.ts";
import type { WebContents } from "./contents/web-contents.ts";
import { parseKeys } from "./input/keys.ts";
import { startTestBrowser } from "./testing/start-test-browser.ts";

const { browser, clipboard, serve, writeFile } = startTestBrowser();
const { input } = browser;

async function open(body: string, preload?: string) {
  const window = new browser.BrowserWindow({ webPreferences: { preload } });
  onTestFinished(() => window.destroy());
  const { webContents } = window;
  await webContents.loadURL(await serve("/person", body));
  return { webContents, id: webContents.id, run: (code: string) => webContents.executeJavaScript(code) };
}

test("keys reach the client first, then the page, and then a menu", async () => {
  const { webContents, id, run } = await open(`<input autofocus><script>
    keys = [];
    onkeydown = (event) => { if (event.key.length < 3) keys.push(event.key); if (event.key === "s") event.preventDefault(); };
  </script>`);
  const seen: string[] = [];
  webContents.on("before-input-event", (event, { type, key, control }) => {
    // Leaves out names such as "Control" and "F5", so that the list holds just the single
    // characters.
    if (key.length === 1) seen.push(`${type} ${control ? "Control+" : ""}${key}`);
    if (key === "q") event.preventDefault();
  });
  const pressed = [];
  for (const keys of ["Control+Q", "Control+S", "Control+Shift+P", "x", "F5"])
    pressed.push(await input.press(id, keys));
  // True leaves the key for a menu. The client stops Q and the page's handler stops S, while x is
  // used up as text in the field.
  expect(pressed).toEqual([false, false, true, false, true]);
  // No "q", since the client prevented it before the page could see it.
  expect(await run("keys")).toEqual(["s", "P", "x", "F5"]);
  expect(seen.slice(0, 3)).toEqual(["keyDown Control+q", "keyDown Control+s", "keyUp Control+s"]);
  // Sends both key downs without waiting for the first answer, and both must still be answered.
  const atOnce = ["Control", "s"].map((key) =>
    (webContents as WebContents).input.key("keyDown", { ...parseKeys("Control+S"), key }, false),
  );
  expect(await Promise.all(atOnce)).toEqual([false, false]);
  await input.type(id, "Hello wörld!");
  expect(await run("document.querySelector('input').value")).toBe("xHello wörld!");
});

test("a right click reports what is under the pointer, unless the page has a menu of its own", async () => {
  const { webContents, id, run } = await open(`<body style="margin: 0">
    <a href="/target" style="display: block; height: 50px">link</a>
    <input value="some text" style="display: block; height: 50px; padding: 0; border: 0">
    <div style="height: 50px" oncontextmenu="event.preventDefault()">own</div>`);
  const menus: ContextMenuParams[] = [];
  webContents.on("context-menu", (_event, params) => menus.push(params));
  await input.click(id, { x: 10, y: 20 }, { button: "right" });
  await vi.waitFor(() => expect(menus).toHaveLength(1));
  expect(menus[0]).toMatchObject({ x: 10, y: 20, isEditable: false, mediaType: "none", menuSourceType: "mouse" });
  expect(new URL(menus[0]?.linkURL ?? "").pathname).toBe("/target");
  expect(menus[0]?.frame).toBe(webContents.mainFrame);

  // This element, at 100 to 150, prevents the menu. The two menus counted after the next click, at
  // 70 in the field, show that it reported none.
  await input.click(id, { x: 10, y: 120 }, { button: "right" });
  await run("document.querySelector('input').select()");
  await input.click(id, { x: 10, y: 70 }, { button: "right" });
  await vi.waitFor(() => expect(menus).toHaveLength(2));
  expect(menus[1]).toMatchObject({ isEditable: true, selectionText: "some text", editFlags: { canCopy: true } });
});

test("pages share the clipboard with the main process", async () => {
  // Trusted Types make the page refuse HTML from scripts, the case in which pasteContent falls
  // back to "insertText".
  const { webContents, id, run } = await open(`
    <meta http-equiv="Content-Security-Policy" content="require-trusted-types-for 'script'">
    <input autofocus value="one two"><img src="data:image/svg+xml,
    <svg xmlns='http://www.w3.org/2000/svg' width='3' height='2'/>" style="position: fixed; left: 0; top: 100px; width: 30px">
    <script>
      inputs = [];
      document.onpaste = (event) => { pasted = event.clipboardData.files[0]?.type; };
      document.oninput = ({ inputType }) => { inputs.push(inputType); };
    </script>`);
  const value = () => run("document.querySelector('input').value");
  // A page sets the focus with its first frame.
  await vi.waitFor(async () => expect(await run("document.activeElement.tagName")).toBe("INPUT"));
  await input.press(id, "Control+A");
  await input.press(id, "Control+X");
  await vi.waitFor(async () => expect([await value(), clipboard.read().text]).toEqual(["", "one two"]));
  clipboard.write({ text: "three" });
  webContents.paste();
  await vi.waitFor(async () => expect(await value()).toBe("three"));
  // The page takes these keys, so a menu with the same keys gets none. With Caps Lock, Shift types a small letter.
  for (const key of ["V", "v"]) {
    const keys = { ...parseKeys("Control+Shift+V"), key };
    expect(await (webContents as WebContents).input.key("keyDown", keys, false), key).toBe(false);
  }
  await vi.waitFor(async () => expect(await value()).toBe("threethreethree"));
  // One "input" event per paste: one from the menu command and two from the keys.
  expect(await run("inputs")).toEqual(["deleteByCut", ...Array(3).fill("insertFromPaste")]);
  await run("document.querySelector('input').value = 'three'");
  // Nothing is selected, so the word at the caret is replaced.
  webContents.replaceMisspelling("four");
  await vi.waitFor(async () => expect(await value()).toBe("four"));
  // The point lies in the picture, which is shown 30 pixels wide from 0, 100. The copy must have
  // its natural size of 3 by 2 instead.
  webContents.copyImageAt(5, 105);
  await vi.waitFor(() =>
    expect(PNG.sync.read(clipboard.read().png ?? Buffer.alloc(0))).toMatchObject({ width: 3, height: 2 }),
  );
  await input.press(id, "Control+V");
  await vi.waitFor(async () => expect(await run("pasted")).toBe("image/png"));
});

test.each([3, 5_000])("%i lines are pasted and undone at once, and typing continues after them", async (count) => {
  const { webContents, id, run } = await open(`<textarea autofocus></textarea><script>
    inputs = [];
    oninput = ({ inputType }) => { inputs.push(inputType); };
  </script>`);
  await vi.waitFor(async () => expect(await run("document.activeElement.tagName")).toBe("TEXTAREA"));
  // Each line has what careless HTML insertion would change: leading spaces, a tag, a tab, an
  // entity and a space before the break. Unescaped, the entity would arrive as a bare "&".
  const text = "  <b>\t&amp; \n".repeat(count);
  await input.type(id, "a");
  clipboard.write({ text });
  webContents.paste();
  // Two events whatever the count, as a paste must look like one edit to the page.
  await vi.waitFor(async () => expect(await run("inputs")).toEqual(["insertText", "insertFromPaste"]));
  await input.type(id, "x");
  expect(await run("document.activeElement.value")).toBe(`a${text}x`);
  for (const [keys, left] of [
    ["Control+Z", "a"],
    ["Control+Shift+Z", `a${text}x`],
  ] as const) {
    // Two presses, since typing and pasting are separate steps: the first undo removes the "x",
    // the second the pasted lines, leaving "a"; redo brings both back.
    for (const _step of ["typing", "pasting"]) await input.press(id, keys);
    expect(await run("document.activeElement.value")).toBe(left);
  }
});

test("the path of a dropped or pasted file is known to the bridge script alone", async () => {
  const preload = writeFile(
    "preload.js",
    `const { contextBridge, webUtils } = require("electron");
    contextBridge.exposeInMainWorld("pathOf", (file) => webUtils.getPathForFile(file));`,
  );
  const { id, run } = await open(
    `<script>ondragover = (event) => event.preventDefault();
    ondrop = (event) => { event.preventDefault(); paths = [...event.dataTransfer.files].map(pathOf); }
    document.onpaste = (event) => { paths = [...event.clipboardData.files].map(pathOf).reverse(); }</script>`,
    preload,
  );
  const file = writeFile("dropped file.txt", "content");
  const files = [file, dirname(file)];
  await input.drop(id, { x: 50, y: 50 }, files);
  expect(await run("paths")).toEqual(files);
  clipboard.write({ files });
  await input.press(id, "Control+V");
  // The paste handler reverses its list, so this can't pass on the paths still left from the drop.
  await vi.waitFor(async () => expect(await run("paths")).toEqual(files.toReversed()));
  // A file that a script made has no path on disk.
  expect(await run("pathOf(new File(['x'], 'made.txt'))")).toBe("");
});

test("text is found across tags, counted and stepped through", async () => {
  const { webContents } = await open(`<p>One <b>tw</b>o</p><p>Two three</p><p hidden>two</p><script>"two"</script>`);
  const results: FindResult[] = [];
  webContents.on("found-in-page", (_event, result) => results.push(result));
  const find = async (text: string, options?: object) => {
    const requestId = webContents.findInPage(text, options);
    // Waits for the result of this very request, as the last one may still belong to an earlier
    // search.
    await vi.waitFor(() => expect(results.at(-1)?.requestId).toBe(requestId));
    return [results.at(-1)?.activeMatchOrdinal, results.at(-1)?.matches];
  };
  // The second match is "Two" in the next paragraph; the hidden paragraph and the script don't
  // count.
  expect(await find("two", { findNext: true })).toEqual([1, 2]);
  expect(await find("two")).toEqual([2, 2]);
  // Wraps from the second match to the first, and the backward step below wraps the other way.
  expect(await find("two")).toEqual([1, 2]);
  expect(await find("two", { forward: false })).toEqual([2, 2]);
  // With case respected, "Two" drops out.
  expect(await find("two", { findNext: true, matchCase: true })).toEqual([1, 1]);
  expect(await find("missing", { findNext: true })).toEqual([0, 0]);
  await find("three", { findNext: true });
  webContents.stopFindInPage("keepSelection");
  await vi.waitFor(async () => expect(await webContents.executeJavaScript("String(getSelection())")).toBe("three"));
});
