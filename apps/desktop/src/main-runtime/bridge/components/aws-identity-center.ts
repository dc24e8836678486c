/*
 * Stands in for AWS sign-in through a loopback listener: both steps throw the same message, and a
 * cancellation answers false.
 */
import type {
  LoopbackOauthAuthorizeRequest,
  LoopbackOauthCompletion,
  LoopbackOauthPrepareResult,
} from "../../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import { answering, missing } from "./operation.ts";

const NO_AWS = "Desktop AWS sign-in unavailable.";

/**
 * `cancel` returns a plain false here, not a Promise, so callers must await it.
 */
export const awsIdentityCenter = {
  prepare: missing<(request: { region: string }) => Promise<LoopbackOauthPrepareResult>>(NO_AWS),
  authorize: missing<(request: LoopbackOauthAuthorizeRequest) => Promise<LoopbackOauthCompletion>>(NO_AWS),
  cancel: answering<(request: { flowId: string }) => Promise<boolean>>(false),
};
