import { join } from "node:path";
import {
  type ForgebayAccountScope,
  resolveForgebayAccountProjectDir,
  resolveForgebayAccountProjectsDir,
} from "../account-scope.ts";
import { resolveForgebayProjectDir, resolveForgebayProjectsDir } from "../state-directory.ts";
import type { DesktopInitScanCategory } from "./scans.ts";

export const DESKTOP_INIT_LOCAL_STATE_DIR_NAME = "desktop-init";
export const DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME = "desktop-prep-state.json";
export const DESKTOP_INIT_LOCAL_LOCK_FILE_NAME = "desktop-init.lock.json";
/** The bundle's data key, until the machine has it. */
export const DESKTOP_INIT_PENDING_DATA_KEY_FILE_NAME = "pending-bundle-data-key.json";
export const DESKTOP_INIT_SETUP_PLAN_FILE_NAME = "setup.json";
export const DESKTOP_INIT_SCAN_DIR_NAME = "scans";
export const DESKTOP_INIT_LOG_DIR_NAME = "logs";
/** Copies of setup files that the person may edit. */
export const DESKTOP_INIT_ENV_STAGING_DIR_NAME = "env-staging";

export const DESKTOP_INIT_SCAN_OUTPUT_FILES: Readonly<Record<DesktopInitScanCategory, string>> = {
  env_and_secrets: "setup-env-secrets.json",
  external_config: "setup-external.json",
  extra_artifacts: "setup-extra-artifacts.json",
  databases: "setup-databases.json",
  services: "services.json",
};

export const DESKTOP_INIT_ENV_STAGING_ID_PATTERN = /^[0-9a-f]{8,64}$/;

/** Whether the id of a staged copy is valid, and so a plain file name. */
export function isDesktopInitEnvStagingId(id: string): boolean {
  return DESKTOP_INIT_ENV_STAGING_ID_PATTERN.test(id);
}

export interface DesktopInitProject {
  /** The account that the project's state belongs to. Null for state from before there were accounts. */
  accountScope: Pick<ForgebayAccountScope, "accountKey"> | null;
  homeDir?: string;
  projectId: string;
}

/** Holds a folder for each project, named after its id. */
export function resolveDesktopInitProjectsDir({
  accountScope,
  homeDir,
}: Pick<DesktopInitProject, "accountScope" | "homeDir">): string {
  return accountScope
    ? resolveForgebayAccountProjectsDir({ accountScope, homeDir })
    : resolveForgebayProjectsDir(homeDir);
}

/** The folder with everything that this computer keeps for a project. */
export function resolveDesktopInitProjectDir({ accountScope, homeDir, projectId }: DesktopInitProject): string {
  return accountScope
    ? resolveForgebayAccountProjectDir({ accountScope, homeDir, projectId })
    : resolveForgebayProjectDir(projectId, homeDir);
}

/** The subfolder of `resolveDesktopInitProjectDir` for everything about the project's init. */
export function resolveDesktopInitProjectStateDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectDir(project), DESKTOP_INIT_LOCAL_STATE_DIR_NAME);
}

export function resolveDesktopInitLocalPrepStatePath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_LOCAL_PREP_STATE_FILE_NAME);
}

export function resolveDesktopInitLocalLockPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_LOCAL_LOCK_FILE_NAME);
}

export function resolveDesktopInitPendingDataKeyPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_PENDING_DATA_KEY_FILE_NAME);
}

export function resolveDesktopInitSetupPlanPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_SETUP_PLAN_FILE_NAME);
}

export function resolveDesktopInitScanDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_SCAN_DIR_NAME);
}

export function resolveDesktopInitScanOutputPath({
  category,
  ...project
}: DesktopInitProject & { category: DesktopInitScanCategory }): string {
  return join(resolveDesktopInitScanDir(project), DESKTOP_INIT_SCAN_OUTPUT_FILES[category]);
}

export function resolveDesktopInitScanLogDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_LOG_DIR_NAME);
}

export function resolveDesktopInitEnvStagingDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), DESKTOP_INIT_ENV_STAGING_DIR_NAME);
}
