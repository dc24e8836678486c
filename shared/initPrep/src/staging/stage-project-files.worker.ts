import { serveWorker } from "@orvane/forgebay-core/serve-worker";
import { explainStagingFailure } from "./explain-staging-failure.ts";
import { type ProjectFilesOptions, stageProjectFiles } from "./stage-project-files.ts";

serveWorker(async (options: ProjectFilesOptions) => {
  try {
    return await stageProjectFiles(options);
  } catch (error) {
    throw await explainStagingFailure(error, { ...options, ...options.projectLayout });
  }
});
