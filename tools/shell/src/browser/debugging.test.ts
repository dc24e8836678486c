/*
 * Connects to a page over a WebSocket as an inspector does, and records when the debugger reports
 * a pause. The page's `ask` blocks on `ipcRenderer.sendSync`, so a pause caused by that request
 * would show up next to those of `debugger` statements. The steps build on each other: first no
 * inspector, then one from a foreign origin, then one that is accepted.
 */
import { expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { startTestBrowser } from "./testing/start-test-browser.ts";

const { browser, serve, writeFile } = startTestBrowser();

test("an inspector sees the page and its breakpoints, but not the pauses for synchronous requests", async () => {
  const preload = writeFile(
    "preload.js",
    `const { contextBridge, ipcRenderer } = require("electron");
    contextBridge.exposeInMainWorld("ask", () => ipcRenderer.sendSync("ask"));`,
  );
  browser.ipcMain.on("ask", (event) => {
    event.returnValue = "answer";
  });
  const { webContents } = new browser.BrowserWindow({ webPreferences: { preload } });
  await webContents.loadURL(await serve("/inspected"));
  // Without an inspector nothing stops.
  expect(await webContents.executeJavaScript("debugger; ask()")).toBe("answer");

  const url = new URL((await browser.inspectorUrl(webContents.id)) ?? "");
  expect((await fetch(url)).status).toBe(200);
  const address = `ws://${url.searchParams.get("ws")}`;
  const stranger = new WebSocket(address, { origin: "https://elsewhere.example" });
  await expect(new Promise((_resolve, reject) => stranger.once("error", reject))).rejects.toThrow("403");

  const inspector = new WebSocket(address, { origin: url.origin });
  const stops: string[] = [];
  const answers: unknown[] = [];
  inspector.on("message", (data) => {
    const { id, method, result } = JSON.parse(String(data));
    // Answers have no `method`. The pattern then sees the text "undefined", which doesn't match.
    if (/^Debugger\.(paused|resumed)$/.test(method)) stops.push(method);
    if (id === 2) answers.push(result.result.value);
  });
  await new Promise((resolve) => inspector.once("open", resolve));
  const send = (id: number, method: string, params = {}) => inspector.send(JSON.stringify({ id, method, params }));
  send(1, "Debugger.enable");
  send(2, "Runtime.evaluate", { expression: "ask() + document.title" });
  await vi.waitFor(() => expect(answers).toEqual(["answer/inspected"]));
  // The debugger was enabled before `ask()` ran, so a pause for the synchronous request would be
  // in this list.
  expect(stops).toEqual([]);

  // Not awaited, because the script stands still until the inspector resumes it below.
  const stopped = webContents.executeJavaScript("debugger; ask()");
  await vi.waitFor(() => expect(stops).toEqual(["Debugger.paused"]));
  send(3, "Debugger.resume");
  expect(await stopped).toBe("answer");
  // The inspector has a connection of its own, so its event may come later.
  await vi.waitFor(() => expect(stops).toEqual(["Debugger.paused", "Debugger.resumed"]));
  inspector.close();
});
