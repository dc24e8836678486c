/*
 * Checks that a cramped window still shows what people need: first by moving the keyboard focus
 * through the pages at high zoom, then by measuring the panes of a thread in a low window. Both
 * tests work with positions that the page itself reports, so they judge the real layout. Elements
 * out of sight are collected and compared at the end, so a failure names all of them at once.
 */
import { expect, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

/**
 * The last place is a thread, which gets an attachment and opened details first, so that these are
 * part of the round, too.
 */
const PLACES = ["Agents", "Connections", "This computer", "Desktop", "New project", "Zoom the chart"];

/** The focused element, and whether a person sees it: it's inside the window, whole and not covered. */
const FOCUS = `(() => {
  const focused = document.activeElement;
  // The keyboard scrolled it into sight, but news from the client may have moved it since.
  focused.scrollIntoViewIfNeeded();
  const { height, width, x, y } = focused.getBoundingClientRect();
  const shown = document.elementFromPoint(x + width / 2, y + Math.min(height / 2, 12));
  const isSeen = focused.contains(shown) && x + width <= innerWidth;
  return { isInPlace: focused.closest("main, aside") !== null, isSeen, name: focused.textContent };
})()`;

test("at 200 % zoom in a small window, everything that the keyboard reaches is in sight", async () => {
  await using client = await startClient();
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  const { id } = (await client.controls.state()).windows[0]!;
  await client.controls.placeWindow(id, { width: 1000, height: 760 });
  for (let step = 0; step < 8; step++) await client.controls.chooseMenuItem("View", "Zoom In");
  // Waits until the zoom has taken effect: at a factor above 2, a width of 1000 leaves fewer than
  // 500 CSS pixels.
  await page.see("innerWidth < 500");

  const unseen: string[] = [];
  for (const place of PLACES) {
    await page.click("nav a", place);
    if (place === "Zoom the chart") {
      await page.click("button", "Attach files…");
      await client.waitFor(({ dialogs }) => dialogs.length > 0);
      // Attaches this test's own source, a file that is sure to exist.
      await client.controls.answerDialog({ paths: [import.meta.filename] });
      await page.see(`document.querySelector(".attachments")?.innerText.includes("Ready")`);
      await page.click("button", "Details");
    }
    // Follows the focus from the clicked link through the page, and ends at the first element
    // outside `main` and `aside`. That element itself isn't judged.
    for (;;) {
      await page.press("Tab");
      const { isInPlace, isSeen, name } = (await page.read(FOCUS)) as Record<string, unknown>;
      if (!isInPlace) break;
      if (!isSeen) unseen.push(`${place}: ${name}`);
    }
  }
  expect(unseen).toEqual([]);

  // The arrow keys have to lead on from the machine's links to the foot of the side bar.
  await page.read(`document.querySelector(".machine a").focus()`);
  for (let step = 0; step < 8; step++) await page.press("ArrowDown");
  expect(await page.read(`document.activeElement.closest(".side-foot") !== null`)).toBe(true);
});

test("in a low window, opening the browser neither covers nor replaces thread, reply field and terminal", async () => {
  await using client = await startClient();
  const page = visitPage(client, await client.presented());
  const { id } = (await client.controls.state()).windows[0]!;
  await client.controls.placeWindow(id, { width: 1280, height: 720 });
  await client.controls.chooseMenuItem("View", "Zoom In");
  await page.see("innerHeight < 720");
  await page.click("nav a", "Zoom the chart");
  await page.click("button", "Terminal");
  // Keeps the element itself in a global of the page. The comparison below is by identity, so a
  // terminal that was built anew would fail even if it looked the same.
  await page.see(`terminal = document.querySelector(".terminal-pane")`);
  await page.click("button", "Browser");
  await page.see(`document.querySelector(".browser-pane")`);
  expect(await page.read(`terminal === document.querySelector(".terminal-pane")`)).toBe(true);
  // Finds panes that reach over the next one, or over the lower edge of the window in the case of
  // the last. One pixel is allowed for rounding: a bottom at 400.5 passes with the next top at
  // 400, and one at 402 doesn't.
  const covered = `[...document.querySelector("main").children].filter((pane) =>
    pane.getBoundingClientRect().bottom > (pane.nextElementSibling?.getBoundingClientRect().top ?? innerHeight) + 1)`;
  expect(await page.read(`${covered}.map(({ className }) => className)`)).toEqual([]);
});
