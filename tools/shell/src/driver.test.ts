/*
 * Runs the fixture client as a process of its own and checks it from outside, through the driver's
 * controls, its log, its exit code and what it leaves behind. `start` launches a client, books its
 * cleanup and waits for a window. Tests then act and poll with the `waitFor` functions, since
 * effects can arrive later than the call that causes them.
 */
import { readdirSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { type DesktopOptions, startDesktop } from "./driver.ts";

const appDir = join(import.meta.dirname, "fixture");

async function start(options: Partial<DesktopOptions> = {}) {
  const desktop = await startDesktop({ appDir, ...options });
  // Booked before the wait below, so that a client that never shows a window is stopped as well.
  onTestFinished(desktop.stop);
  const window = await desktop.waitFor(({ windows }) => windows[0]);
  return { desktop, window };
}

test("a page is shown, pictured and typed into; quitting leaves no processes or files", async () => {
  const { desktop, window } = await start();
  await desktop.waitForPage(window.page, "document.title === 'Fixture'");
  expect(window.bounds).toMatchObject({ width: 640, height: 480 });
  expect((await desktop.picture(window.id)).subarray(1, 4).toString()).toBe("PNG");

  const browser = await chromium.connectOverCDP(await desktop.debuggingEndpoint());
  const page = browser
    .contexts()[0]!
    .pages()
    .find((candidate) => candidate.url().endsWith("page.html"));
  await page!.fill("input", "typed");
  // Only disconnects, since the browser was reached over CDP; the page lives on for the next
  // check.
  await browser.close();
  expect(await desktop.controls.evaluate(window.page, "document.querySelector('input').value")).toBe("typed");

  await desktop.controls.chooseMenuItem("Try", "Quit");
  expect(await desktop.exited).toEqual({ code: 0, signal: null });
  expect(await desktop.leftProcesses()).toEqual([]);
  expect(readdirSync(join(desktop.home, "tmp"))).toEqual([]);
});

test("SIGTERM waits for a window that saves first, also when it is sent twice", async () => {
  const { desktop } = await start({ args: ["--save-on-close"] });
  const { pid } = (await desktop.controls.state()).app;
  for (const count of [1, 2]) {
    process.kill(pid, "SIGTERM");
    // One mention splits the log into 2 parts and two into 3, so each round waits for its own
    // `before-quit`. Waiting between the signals also keeps them from merging into one.
    await desktop.waitFor(() => desktop.log().split("before-quit").length > count);
  }
  await desktop.controls.chooseMenuItem("Try", "Save");
  expect((await desktop.exited).code, desktop.log()).toBe(0);
  const events = desktop
    .log()
    .split("\n")
    .filter((line) => /^(before-quit|window-all-closed|will-quit|quit)$/.test(line));
  // The signals account for the first two `before-quit`; the third follows the save, after the
  // last window has closed.
  expect(events).toEqual(["before-quit", "before-quit", "window-all-closed", "before-quit", "will-quit", "quit"]);
});

test("a second instance hands over its arguments; a killed one leaves no lock", async () => {
  const { desktop } = await start();
  const { home } = desktop;
  // Not `start`, which would wait for a window: this instance hands over its arguments and ends.
  const second = await startDesktop({ appDir, home, args: ["hello"] });
  expect(await second.exited).toEqual({ code: 0, signal: null });
  await desktop.waitForLog(`second-instance hello ${process.cwd()}\n`);

  process.kill((await desktop.controls.state()).app.pid, "SIGKILL");
  // Uses the same home, so a lock left by the killed client would keep this one from showing its
  // window.
  await start({ home });
  expect(await desktop.leftProcesses()).toEqual([]);
});

test("scripts can control menus, dialogs, notifications and the theme", async () => {
  const { desktop, window } = await start({ surroundings: { darkMode: true } });
  const { controls } = desktop;
  await controls.press(window.page, "Control+Shift+A");
  const dialog = await desktop.waitFor(({ dialogs }) => dialogs[0]);
  expect(dialog.options.message).toBe("Tell everyone?");
  await controls.answerDialog({ button: "Yes" });
  const notification = await desktop.waitFor(({ notifications }) => notifications[0]);
  await controls.clickNotification(notification.id, "Reply");
  await controls.openUrl("fixture://open");
  await desktop.waitForLog("notification action 0");
  await desktop.waitForLog("open-url fixture://open");

  const isDark = "matchMedia('(prefers-color-scheme: dark)').matches";
  await desktop.waitForPage(window.page, isDark);
  await controls.setSurroundings({ darkMode: false });
  await desktop.waitForPage(window.page, `!${isDark}`);
  await desktop.waitForLog("dark false");
});

test("a restart ends this run and starts another like it", async () => {
  const { desktop } = await start({ packaged: true, args: ["--kept"] });
  const before = (await desktop.controls.state()).app.pid;
  await desktop.controls.chooseMenuItem("Try", "Restart");
  await desktop.relaunched();
  // False while the old process answers, undefined before the new window is there: both keep the
  // polling going.
  await desktop.waitFor(({ app, windows }) => app.pid !== before && windows[0]);
  // One match from each run: the arguments and the packaged state carry over, and both runs write
  // to this log.
  expect(desktop.log().match(/^packaged true, arguments --kept$/gm)).toHaveLength(2);
});

test("an uncaught error is shown, even a page's, and the client keeps running", async () => {
  const { desktop, window } = await start();
  // The timer throws after the evaluated code has finished, so the error is uncaught in the page
  // and doesn't reject this call.
  await desktop.controls.evaluate(window.page, "void setTimeout(() => { throw new Error('Thrown in a page'); })");
  await desktop.waitForLog("Thrown in a page");
  // `null` is never truthy, so this has to time out, and the error then quotes the page's text.
  await expect(desktop.waitForPage(window.page, "null", 100)).rejects.toThrow(/^Page \d+ shows: *Attach$/m);
  await desktop.controls.chooseMenuItem("Try", "Fail");
  const { content } = await desktop.waitFor(({ errorBoxes }) => errorBoxes[0]);
  expect(content).toContain("Failed on purpose");
  await desktop.controls.chooseMenuItem("Try", "Quit");
  expect((await desktop.exited).code).toBe(0);
});

test("when Chromium is killed, the log says so and all processes end", async () => {
  const { desktop, window } = await start({ args: ["--with-question"] });
  await desktop.waitForPage(window.page, "document.title === 'Fixture'");
  const { userData } = (await desktop.controls.state()).app;
  // Chromium's lock, a symlink to "host-pid".
  const mark = readlinkSync(join(userData, "Chromium", "SingletonLock"));
  // A host name may hold hyphens itself, so the last part counts: `my-host-4321` gives 4321.
  process.kill(Number(mark.split("-").at(-1)), "SIGKILL");
  expect((await desktop.exited).code).toBe(1);
  expect(desktop.log()).toContain("Chromium has ended (SIGKILL)");
  expect(await desktop.leftProcesses()).toEqual([]);
});
