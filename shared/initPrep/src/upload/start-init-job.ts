/*
 * Builds the job request from the stored state, the repository and the selected agents, and
 * returns the job that the service answers with. The job is saved in the state first and only then
 * compared with the instance type chosen locally, so a mismatch throws but leaves the job on
 * record.
 */
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { withImportedAgentSettings } from "../agent-config/imported-agent-settings.ts";
import { normalizeOptionalProjectInstanceTypeKey } from "../state/request-values.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import { type DesktopInitJob, requireInitJob } from "./init-job.ts";

/** Has the service start or resume the project's job, and stores the job in the state. */
export async function startOrResumeDesktopInitJobForUpload({
  call,
  changeState,
  requireState,
  repo,
  selectedAgents,
}: BundleUpload): Promise<DesktopInitJob> {
  const state = await requireState();
  const projectConfigurationInput = withImportedAgentSettings({
    projectConfigurationInput: state.initialProjectConfiguration ?? null,
    agentSettings: state.bundle?.agentSettings ?? [],
  });
  // Taken before the state changes below, so the checks at the end compare the job with the
  // earlier choice, not with a key copied from the job itself.
  const { resourceConfigKey, managedGithubAccess, setupThreadModelChoice } = state;
  const answer = await call("startOrResumeDesktopInitJob", {
    alias: repo.alias,
    origin: repo.origin,
    forkStartupScript: state.forkStartupScript.startupScript,
    normalizedOrigin: repo.normalizedOrigin,
    repoFolderName: repo.folderName,
    repoRoot: repo.repoRoot,
    ...(resourceConfigKey && { resourceConfigKey }),
    ...(managedGithubAccess && { managedGithubAccess }),
    ...(projectConfigurationInput && { projectConfigurationInput }),
    ...(setupThreadModelChoice ? { setupThreadModelChoice } : {}),
    selectedAgents,
  });
  const job = requireInitJob(readRecord(answer).job);
  // Stored before the checks below: even if they fail, giving up the project has to end the job.
  await changeState((state) => {
    state.backendJob = job;
    // A local key wins. With "a" stored and "b" in the job, "a" stays and the check below throws;
    // with none stored, "b" is adopted and nothing is checked.
    state.resourceConfigKey ||= readText(job.resourceConfigKey) || undefined;
  });
  const instanceType = normalizeOptionalProjectInstanceTypeKey(job.resourceConfigKey);
  // Without a local choice, any instance type is accepted, even a missing one.
  if (resourceConfigKey && !instanceType) throw new Error("Desktop init job is missing its instance type.");
  if (resourceConfigKey && resourceConfigKey !== instanceType) {
    throw new Error("Desktop init job instance type does not match local setup state.");
  }
  return job;
}
