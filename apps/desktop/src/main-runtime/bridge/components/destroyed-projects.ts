/*
 * Stands in for the clean-up of destroyed projects, and throws at the call itself instead of
 * returning a rejected Promise.
 */
import type {
  DestroyedDesktopProjectCleanupRequest,
  DestroyedDesktopProjectCleanupResult,
} from "../contract/forgebay.ts";
import { missing } from "./operation.ts";

export const destroyedProjects = {
  cleanupDestroyedDesktopProject: missing<
    (request: DestroyedDesktopProjectCleanupRequest) => Promise<DestroyedDesktopProjectCleanupResult>
  >("Desktop destroyed project cleanup unavailable."),
};
