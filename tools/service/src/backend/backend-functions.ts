import type { BackendFunctions } from "./backend-function.ts";
import { agentCredentialFunctions } from "./functions/agent-credentials.ts";
import { bundleUploadFunctions } from "./functions/bundle-uploads.ts";
import { computerAccessFunctions } from "./functions/computer-access.ts";
import { initJobFunctions } from "./functions/init-jobs.ts";
import { integrationFunctions } from "./functions/integrations.ts";
import { machineFunctions } from "./functions/machines.ts";
import { objectTransferFunctions } from "./functions/object-transfers.ts";
import { viewerFunctions } from "./functions/viewer.ts";
import { workbenchFunctions } from "./functions/workbench.ts";

/** Every function of the backend by its name, "module:function". */
export const backendFunctions: BackendFunctions = {
  ...viewerFunctions,
  ...agentCredentialFunctions,
  ...machineFunctions,
  ...initJobFunctions,
  ...bundleUploadFunctions,
  ...objectTransferFunctions,
  ...integrationFunctions,
  ...computerAccessFunctions,
  ...workbenchFunctions,
};
