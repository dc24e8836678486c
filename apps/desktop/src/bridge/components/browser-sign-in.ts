import type { DesktopBrowserSignIn } from "../../sign-in/browser-sign-in.ts";
import { missing } from "./operation.ts";

const NO_SIGN_IN = "Desktop sign-in unavailable.";

export const browserSignIn = {
  resolveDesktopControlPlaneBaseUrl: missing<() => string>(NO_SIGN_IN),
  signInWithDesktopBrowser: missing<(signIn: DesktopBrowserSignIn) => Promise<unknown>>(NO_SIGN_IN),
};
