/*
 * Checks the stacking order against windows of a test browser as they are shown, focused and
 * destroyed. After each step, the order found last goes back into `stackWindows`, as its result
 * depends on what stood where before. The outcome is written as names from the bottom to the top,
 * with a star after the focused one.
 */
import { expect, test } from "vitest";
import { startTestBrowser } from "../browser/testing/start-test-browser.ts";
import type { Window } from "../browser/window/window.ts";
import { stackWindows } from "./stack-windows.ts";

const { browser, serve } = startTestBrowser();
const { BrowserWindow, personal } = browser;

test("a question's window gets the keyboard focus only when it's in front and the person has used it", async () => {
  const link = await serve("/link");
  const main = new BrowserWindow({ title: "main" });
  const question = new BrowserWindow({ title: "question", parent: main, show: false });
  const settings = new BrowserWindow({ title: "settings", parent: main, show: false });
  const checkout = new BrowserWindow({ title: "checkout", parent: main, modal: true, show: false });
  let stack: Window[] = [];

  // Each step builds on the windows left by those before it, so they can't be reordered or run
  // alone. At index 4, focusing the question lifts its parent as well, and both end up above the
  // browser.
  const steps: [act: () => void, stack: string][] = [
    [() => question.showInactive(), "main* question"],
    [() => personal.open(link), "main question browser*"],
    [() => personal.windows()[0]!.destroy(), "main* question"],
    [() => personal.open(link), "main question browser*"],
    [() => question.show(), "browser main question*"],
    [() => settings.showInactive(), "browser main settings question*"],
    [() => personal.open(link), "main settings question browser*"],
    [() => personal.windows()[0]!.destroy(), "main settings question*"],
    [() => question.destroy(), "main* settings"],
    [() => checkout.show(), "main settings checkout*"],
    [() => main.show(), "main* settings checkout"],
    [() => personal.open(link), "main settings checkout browser*"],
    [() => personal.windows()[0]!.destroy(), "main settings checkout*"],
  ];
  for (const [index, [act, expected]] of steps.entries()) {
    act();
    // A window reports its change of focus a moment later.
    await new Promise(setImmediate);
    // At index 5, three windows stood there before, so the new settings window ranks at 3 and the
    // focused question at 4. That puts settings below it.
    stack = stackWindows([...(BrowserWindow.getAllWindows() as Window[]), ...personal.windows()], stack);
    const names = stack.map((window) => {
      const name = personal.windows().includes(window) ? "browser" : window.getTitle();
      return window.isFocused() ? `${name}*` : name;
    });
    expect(names.join(" "), `step ${index}`).toBe(expected);
  }
});
