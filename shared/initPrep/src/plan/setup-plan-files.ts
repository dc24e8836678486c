/*
 * Keeps scan outputs and the setup plan as JSON files, at paths worked out from the project.
 * Reading returns an output for every category, with an empty one in each gap, so callers needn't
 * handle absent categories. Only a missing file is a gap; a file that can't be read or is invalid
 * makes the whole call fail.
 */
import {
  type DesktopInitProject,
  resolveDesktopInitScanOutputPath,
  resolveDesktopInitSetupPlanPath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { DESKTOP_INIT_SCAN_CATEGORIES, type DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { createEmptyScanOutput, readScanOutput } from "./scan-output.ts";
import type { ScanOutput, ScanOutputs, SetupPlan } from "./setup-plan.ts";

/** The outputs of the wanted scans. A scan that is not wanted, or has no file, counts as not finished. */
export async function readAvailableDesktopLocalCodexScanOutputs({
  scanCategories = DESKTOP_INIT_SCAN_CATEGORIES,
  ...project
}: DesktopInitProject & { scanCategories?: readonly DesktopInitScanCategory[] }): Promise<ScanOutputs> {
  // The files are read in parallel, and the first failure rejects all of them.
  const outputs = await Promise.all(
    DESKTOP_INIT_SCAN_CATEGORIES.map(async (category) => {
      const isWanted = scanCategories.includes(category);
      // The file of an unwanted scan isn't opened, so its contents can't fail the call. This gives
      // false for an unwanted scan and null for a missing file, and both lead to the empty output
      // below.
      const output =
        isWanted && (await readIfPresent(category, resolveDesktopInitScanOutputPath({ ...project, category })));
      return [category, output || createEmptyScanOutput(category)];
    }),
  );
  return Object.fromEntries(outputs);
}

export async function writeDesktopLocalCodexScanOutput<Category extends DesktopInitScanCategory>({
  output,
  ...place
}: DesktopInitProject & { category: Category; output: ScanOutput<Category> }): Promise<string> {
  // `place` still holds the category, which selects the file.
  const path = resolveDesktopInitScanOutputPath(place);
  await writeJsonFile(path, output);
  return path;
}

export async function writeDesktopLocalCodexSetupPlan({
  setupPlan,
  ...project
}: DesktopInitProject & { setupPlan: SetupPlan }): Promise<string> {
  const path = resolveDesktopInitSetupPlanPath(project);
  await writeJsonFile(path, setupPlan);
  return path;
}

async function readIfPresent(category: DesktopInitScanCategory, path: string): Promise<ScanOutput | null> {
  try {
    return await readScanOutput(category, path);
  } catch (error) {
    // Errors from parsing or validation don't carry this code, so they are thrown on rather than
    // taken for a scan that hasn't run.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
