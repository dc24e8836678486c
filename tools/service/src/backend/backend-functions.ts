import type { BackendFunctions } from "./backend-function.ts";
import { agentCredentialFunctions } from "./functions/agent-credentials.ts";
import { bundleUploadFunctions } from "./functions/bundle-uploads.ts";
import { computerAccessFunctions } from "./functions/computer-access.ts";
import { computerRequestFunctions } from "./functions/computer-requests.ts";
import { initJobFunctions } from "./functions/init-jobs.ts";
import { machineFunctions } from "./functions/machines.ts";
import { mcpServerFunctions } from "./functions/mcp-servers.ts";
import { objectTransferFunctions } from "./functions/object-transfers.ts";
import { outsideAccountFunctions } from "./functions/outside-accounts.ts";
import { practiceSiteFunctions } from "./functions/practice-site.ts";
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
  ...outsideAccountFunctions,
  ...mcpServerFunctions,
  ...computerAccessFunctions,
  ...computerRequestFunctions,
  ...practiceSiteFunctions,
  ...workbenchFunctions,
};
