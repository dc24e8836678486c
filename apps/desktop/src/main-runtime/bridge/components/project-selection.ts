/*
 * Stands in for picking and validating projects, with a separate message for each operation that
 * throws.
 */
import type { PlatformWindow } from "../../../platform/windows.ts";
import type {
  DesktopProjectDirectoryValidationRequest,
  DesktopProjectPick,
  DesktopProjectValidationResult,
} from "../contract/onboarding.ts";
import { missing } from "./operation.ts";

/**
 * `pickProjectDirectory` needs both keys: null stands for no parent window or no selected path,
 * and leaving a key out is a type error.
 */
export const projectSelection = {
  pickProjectDirectory: missing<
    (pick: { parentWindow: PlatformWindow | null; selectedPath: string | null }) => Promise<DesktopProjectPick>
  >("Desktop project picker unavailable."),
  listInProgressSetups: missing<() => Promise<object[]>>("Desktop in-progress setup list unavailable."),
  validateProjectDirectory: missing<
    (request: DesktopProjectDirectoryValidationRequest) => Promise<DesktopProjectValidationResult>
  >("Desktop project validation unavailable."),
  validateProjectAlias: missing<(request: { alias: string }) => object>(
    "Desktop project alias validation unavailable.",
  ),
};
