import type { DestroyedProjectCleanup } from "@orvane/init-prep/selection/cleanup-destroyed-project";
import type { DestroyedDesktopProjectCleanupRequest } from "../contract/forgebay.ts";
import { missing } from "./operation.ts";

export const destroyedProjects = {
  cleanupDestroyedDesktopProject: missing<
    (request: DestroyedDesktopProjectCleanupRequest) => Promise<DestroyedProjectCleanup>
  >("Desktop destroyed project cleanup unavailable."),
};
