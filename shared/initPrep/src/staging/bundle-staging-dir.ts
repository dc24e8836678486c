import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";

/** Holds the project's bundle while it is made and until the machine has it. Nothing else lies there. */
export function resolveBundleStagingDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), "bundle-staging");
}

/** Returns a new path for the folder of one bundle. */
export function nameBundleStagingRoot(project: DesktopInitProject): string {
  return join(resolveBundleStagingDir(project), `${Date.now()}-${process.pid}`);
}
