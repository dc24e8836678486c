import { openLiveView } from "@orvane/shell/live-view/testing/open-live-view";
import { expect } from "vitest";
import { answerWindow } from "./support/answer-window.ts";
import { test } from "./support/shell-test.ts";
import { startClient } from "./support/start-client.ts";

test("a new user signs in, returns to the checkout, changes the theme and quits, all on the live page", {
  timeout: 120_000,
}, async () => {
  await using client = await startClient({ isAttended: true });
  await using visit = await openLiveView(client);
  const { page } = visit;
  const workbench = await client.presented();
  const window = (name: RegExp) => page.getByRole("region", { name });

  await visit.click(workbench, "a, button", "Sign in");
  await visit.click(workbench, "button", "Continue");
  await window(/^Choose an account/).waitFor();
  // Further quick clicks on "Continue" hit an account in the new window, which they must not choose.
  for (const clickCount of [2, 3]) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  }
  // The keys go to the browser window that has just opened.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await client.waitForPage(workbench, `document.body.textContent.includes("Mira Okafor")`);

  await visit.click(workbench, "nav a", "This computer");
  await visit.click(workbench, "button", "Turn on");
  await answerWindow(client, "Turn on computer access?", "Turn on");
  await visit.click(workbench, "textarea");
  await page.keyboard.type("pwd");
  await visit.click(workbench, "form button", "Ask");
  const question = await client.waitFor(({ windows }) =>
    windows.find(({ title, visible }) => visible && title.startsWith("Run this")),
  );
  // The question's window ignores clicks just after it gets the focus, so a mere mouse move must not focus it.
  await page.locator(`canvas[data-page="${question.page}"]`).hover();
  await client.waitForPage(question.page, `!document.body.classList.contains("arming")`);
  expect(await client.controls.evaluate(question.page, "document.hasFocus()")).toBe(false);
  await answerWindow(client, "Run this", "Allow");

  await visit.click(workbench, "button", "Start trial");
  const checkout = window(/^Start your trial/);
  await checkout.getByRole("button", { name: "Minimize" }).click();
  await checkout.waitFor({ state: "hidden" });
  // The checkout has to be answered first, so a click on the workbench brings it back.
  await visit.click(workbench, "button", "Start trial");
  await checkout.getByRole("button", { name: "Close" }).click();

  await visit.chooseMenuItem("File", "Settings…");
  await window(/settings$/).waitFor();
  const settings = await client.waitFor(({ windows }) => windows.find(({ url }) => url.includes("settings-window")));
  await visit.click(settings.page, "label", "Dark");
  await client.waitForPage(workbench, `document.documentElement.dataset.theme === "dark"`);
  await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("dark");

  await visit.chooseMenuItem("File", "Quit");
  await page.getByRole("heading", { name: /has quit$/ }).waitFor();
  expect((await client.exited).code).toBe(0);
});
