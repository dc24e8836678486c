import type { DesktopLoopbackOauth } from "../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import { answering, missing } from "./operation.ts";

type Oauth = DesktopLoopbackOauth<{ region: string }>;

const NO_AWS = "Desktop AWS sign-in unavailable.";

export const awsIdentityCenter = {
  prepare: missing<Oauth["prepare"]>(NO_AWS),
  authorize: missing<Oauth["authorize"]>(NO_AWS),
  cancel: answering<Oauth["cancel"]>(false),
};
