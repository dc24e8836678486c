import type {
  LoopbackOauthAuthorizeRequest,
  LoopbackOauthCompletion,
  LoopbackOauthListener,
} from "../contract/integrations.ts";
import { answering, missing } from "./operation.ts";

const NO_AWS = "Desktop AWS sign-in unavailable.";

export const awsIdentityCenter = {
  prepare: missing<(request: { region: string }) => Promise<LoopbackOauthListener>>(NO_AWS),
  authorize: missing<(request: LoopbackOauthAuthorizeRequest) => Promise<LoopbackOauthCompletion>>(NO_AWS),
  cancel: answering<(request: { flowId: string }) => Promise<boolean>>(false),
};
