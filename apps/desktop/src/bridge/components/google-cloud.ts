import type { DesktopLoopbackOauth } from "../../integrations/loopback-oauth/create-desktop-loopback-oauth.ts";
import { answering, missing } from "./operation.ts";

type Oauth = DesktopLoopbackOauth<object>;

const NO_GOOGLE_CLOUD = "Desktop Google Cloud sign-in unavailable.";

export const googleCloud = {
  prepare: missing<Oauth["prepare"]>(NO_GOOGLE_CLOUD),
  authorize: missing<Oauth["authorize"]>(NO_GOOGLE_CLOUD),
  cancel: answering<Oauth["cancel"]>(false),
};
