import type { PageVisit } from "./visit-page.ts";

/** Has the workbench look at a folder of this computer, whose project is to get a machine. */
export async function openFolder(page: PageVisit, path: string): Promise<void> {
  await page.click("nav a", "New project");
  await page.click("#path");
  await page.type(path);
  await page.press("Enter");
}
