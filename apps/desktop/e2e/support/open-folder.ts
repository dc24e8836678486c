import type { PageVisit } from "./visit-page.ts";

/** Opens a folder of this computer in the workbench, to make a machine for its project. */
export async function openFolder(page: PageVisit, path: string): Promise<void> {
  await page.click("nav a", "New project");
  await page.click("#path");
  await page.type(path);
  await page.press("Enter");
}
