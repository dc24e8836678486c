import { homedir } from "node:os";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitEnvStagingDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { DEFAULT_DESKTOP_INIT_SCAN_FOCUS, type DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { deriveEditableSetupFileStagingId, snapshotEditableSetupFile } from "./editable-setup-files.ts";
import { resolveEnvFileArtifactSource } from "./setup-artifact-source.ts";
import type { ExternalConfigEntry, SetupPlan } from "./setup-plan.ts";

export type Shell = NonNullable<ExternalConfigEntry["shellRc"]>["shell"];

/** Start-up files of shells, in the home folder. */
export const DESKTOP_SHELL_RC_IMPORTS: readonly { fileName: string; shell: Shell }[] = [
  { fileName: ".bashrc", shell: "bash" },
  { fileName: ".zshrc", shell: "zsh" },
];

/**
 * Gives the plan with the person's shell start-up files first among the external configuration, as copies that they may
 * edit. Returns the plan unchanged unless the scan looked beyond the project.
 */
export async function enrichSetupPlanShellRcFiles({
  externalConfigScanState,
  projectLayout,
  scanFocus,
  setupPlan,
  ...project
}: DesktopInitProject & {
  externalConfigScanState: { status: string; skippedAt: string | null };
  projectLayout: DesktopProjectLayout;
  scanFocus: DesktopInitScanFocus;
  setupPlan: SetupPlan;
}): Promise<SetupPlan> {
  const { skippedAt, status } = externalConfigScanState;
  if (scanFocus !== DEFAULT_DESKTOP_INIT_SCAN_FOCUS || status !== "reviewable" || skippedAt) return setupPlan;

  const { homeDir = homedir() } = project;
  const stagingDir = resolveDesktopInitEnvStagingDir(project);
  const startupFiles: ExternalConfigEntry[] = [];
  for (const { fileName, shell } of DESKTOP_SHELL_RC_IMPORTS) {
    const sourcePath = join(homeDir, fileName);
    const stagingId = deriveShellRcStagingId({ shell, sourcePath });
    const file = { id: stagingId, kind: "shell_rc" as const, stagingDir };
    if (!(await snapshotEditableSetupFile({ ...file, sourcePath }))) continue;
    startupFiles.push({
      name: fileName,
      path: sourcePath,
      description: "Shell startup config · editable copy will be ported for Linux",
      shellRc: { shell, stagingId },
    });
  }
  const { projectRoot } = projectLayout;
  const others = setupPlan.externalConfigs.filter(
    ({ path }) => !resolvesToShellRcSource({ entryPath: path, homeDir, projectRoot }),
  );
  return { ...setupPlan, externalConfigs: [...startupFiles, ...others] };
}

export function deriveShellRcStagingId({ shell, sourcePath }: { shell: Shell; sourcePath: string }): string {
  return deriveEditableSetupFileStagingId({ namespace: `shell_rc:${shell}`, sourcePath });
}

/** The path of a shell's start-up file. Null for an unknown shell: a page may name any. */
export function resolveShellRcSourcePath({
  homeDir = homedir(),
  shell,
}: {
  homeDir?: string;
  shell: string;
}): string | null {
  const known = DESKTOP_SHELL_RC_IMPORTS.find((candidate) => candidate.shell === shell);
  return known ? join(homeDir, known.fileName) : null;
}

/** The shell that has its start-up file at this path. */
export function findShellOfRcSource({ homeDir, sourcePath }: { homeDir?: string; sourcePath: string }): Shell | null {
  const found = DESKTOP_SHELL_RC_IMPORTS.find(
    ({ shell }) => sourcePath === resolveShellRcSourcePath({ homeDir, shell }),
  );
  return found?.shell ?? null;
}

export function resolvesToShellRcSource({
  entryPath,
  homeDir,
  projectRoot,
}: {
  entryPath: string;
  homeDir?: string;
  projectRoot: string;
}): boolean {
  const source = resolveEnvFileArtifactSource({ entryPath, homeDir, projectLayout: { projectRoot } });
  return !!source && !!findShellOfRcSource({ homeDir, sourcePath: source.sourcePath });
}
