import { openFolder } from "../../apps/desktop/e2e/support/open-folder.ts";
import type { PageVisit } from "../../apps/desktop/e2e/support/visit-page.ts";

/** Sets up a project from a folder of this computer in the workbench, up to the person's approval. */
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
