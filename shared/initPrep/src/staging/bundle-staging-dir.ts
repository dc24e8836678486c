import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";

/** Holds the project's bundle while it is made and until the machine has it. Nothing else lies there. */
export function resolveBundleStagingDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), "bundle-staging");
}

/** A folder for one bundle, which nobody has used. */
export function nameBundleStagingRoot(project: DesktopInitProject): string {
  return join(resolveBundleStagingDir(project), `${Date.now()}-${process.pid}`);
}
