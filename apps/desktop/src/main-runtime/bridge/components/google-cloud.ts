/*
 * Stands in for Google Cloud sign-in through a loopback listener, where both steps throw the same
 * message.
 */
import type {
  LoopbackOauthAuthorizeRequest,
  LoopbackOauthCompletion,
  LoopbackOauthPrepareResult,
} from "../../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import { answering, missing } from "./operation.ts";

const NO_GOOGLE_CLOUD = "Desktop Google Cloud sign-in unavailable.";

/**
 * With no flow ever prepared, a cancellation has nothing to stop and answers false.
 */
export const googleCloud = {
  prepare: missing<(request: object) => Promise<LoopbackOauthPrepareResult>>(NO_GOOGLE_CLOUD),
  authorize: missing<(request: LoopbackOauthAuthorizeRequest) => Promise<LoopbackOauthCompletion>>(NO_GOOGLE_CLOUD),
  cancel: answering<(request: { flowId: string }) => Promise<boolean>>(false),
};
