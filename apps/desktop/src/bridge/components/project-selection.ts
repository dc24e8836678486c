/*
 * Declares four operations for choosing and checking project directories, each typed by indexing
 * the selection service's own type, with the window type fixed to `PlatformWindow`. A signature
 * that changes in the service therefore changes here too, without a second edit.
 */
import type { DesktopProjectSelectionService } from "@orvane/init-prep/selection/create-desktop-project-selection-service";
import type { PlatformWindow } from "../../platform/windows.ts";
import { missing } from "./operation.ts";

type ProjectSelection = DesktopProjectSelectionService<PlatformWindow>;

export const projectSelection = {
  pickProjectDirectory: missing<ProjectSelection["pickProjectDirectory"]>("Desktop project picker unavailable."),
  listInProgressSetups: missing<ProjectSelection["listInProgressSetups"]>(
    "Desktop in-progress setup list unavailable.",
  ),
  validateProjectDirectory: missing<ProjectSelection["validateProjectDirectory"]>(
    "Desktop project validation unavailable.",
  ),
  validateProjectAlias: missing<ProjectSelection["validateProjectAlias"]>(
    "Desktop project alias validation unavailable.",
  ),
};
