import { openFolder } from "../../apps/desktop/e2e/support/open-folder.ts";
import type { PageVisit } from "../../apps/desktop/e2e/support/visit-page.ts";

/** Takes a folder of this computer through the workbench until the person has approved what a machine gets. */
export async function approveProject(
  page: PageVisit,
  path: string,
  scans: "Go on without them" | "Start the scans",
): Promise<void> {
  await openFolder(page, path);
  await page.click("main button:enabled", "Start");
  await page.click("project-setup button:enabled", scans);
  await page.click("project-setup footer button:enabled", "Approve");
  await page.see(`document.querySelector("project-setup footer").innerText.includes("Approved")`);
}
