/*
 * Opens the live page in a browser of its own and works it from outside, as a person would. Clicks
 * are aimed by asking the client's page where an element is and then pressing that spot on the
 * canvas that shows the page.
 */
import { type Browser, chromium, type Page } from "playwright-core";
import { findChromium } from "../../browser/chromium/find-chromium.ts";
import type { Desktop } from "../../driver.ts";

export interface LiveVisit extends AsyncDisposable {
  address: string;
  page: Page;
  browser: Browser;
  /** Finds an element of a client's page by selector and first words, and clicks where the live page shows it. */
  click(page: number, selector: string, text?: string): Promise<void>;
  chooseMenuItem(menu: string, item: string): Promise<void>;
}

/** Opens, in a separate browser, the address that the run has printed. */
export async function openLiveView(desktop: Desktop): Promise<LiveVisit> {
  // The address can be read only once the log has this text. If the pattern below found no match,
  // reading it would throw.
  await desktop.waitForLog("in any browser:");
  const address = /http:\/\/127\.0\.0\.1:\d+\/\S+/.exec(desktop.log())![0];
  const browser = await chromium.launch({ executablePath: findChromium() });
  const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"] });
  const page = await context.newPage();
  await page.goto(address);
  return {
    ...{ address, browser, page },
    async click(id, selector, text = "") {
      // The script measures inside the client's page and returns undefined while no visible
      // element matches. It aims at the middle: an element at x 20 with a width of 100 is clicked
      // at 70.
      const place = (await desktop.waitForPage(
        id,
        `(() => {
          const found = [...document.querySelectorAll(${JSON.stringify(selector)})]
            .find((element) => element.checkVisibility() && element.textContent.trim().startsWith(${JSON.stringify(text)}));
          found?.scrollIntoView({ block: "nearest" });
          const area = found?.getBoundingClientRect();
          return area && { x: area.x + area.width / 2, y: area.y + area.height / 2 };
        })()`,
      )) as { x: number; y: number };
      await page.locator(`canvas[data-page="${id}"]`).click({ position: place });
    },
    async chooseMenuItem(menu, item) {
      await page.getByRole("navigation", { name: "Menu bar" }).getByRole("button", { name: menu }).click();
      await page.getByRole("menuitem", { name: item, exact: true }).click();
    },
    // Closing the browser takes its context and page along. The desktop remains the caller's to
    // end.
    [Symbol.asyncDispose]: () => browser.close(),
  };
}
