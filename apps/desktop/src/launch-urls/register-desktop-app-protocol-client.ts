/*
 * Registers the installed client for links on its own scheme, by one of two routes: desktop
 * integration for an AppImage, or the platform's protocol registration otherwise. Both outcomes
 * are only logged, so a failed registration doesn't stop the caller.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { DESKTOP_APP_PROTOCOL_SCHEME } from "../foundation/app-identity.ts";
import type { PlatformApp } from "../platform/app.ts";
import { installAppImageDesktopIntegration } from "../updates/appimage-desktop-integration.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface ProtocolClientDeps {
  app: Pick<PlatformApp, "isPackaged" | "setAsDefaultProtocolClient">;
  appIconPath: string;
  /** The AppImage that the client runs from, if any. */
  appImagePath: string | null;
  argv: readonly string[];
  env: NodeJS.ProcessEnv;
  homeDir: string | undefined;
}

/** Makes the installed client the handler of its own links. */
export function registerDesktopAppProtocolClient(deps: ProtocolClientDeps): void {
  const { app, appIconPath, appImagePath, argv, env, homeDir } = deps;
  // A run from an unpackaged build leaves the system's link handler untouched.
  if (!app.isPackaged) return;
  if (appImagePath) {
    // Not awaited: the function returns while the integration is still running, and the second
    // callback keeps a rejection from going unhandled.
    installAppImageDesktopIntegration({ appImagePath, argv, env, homeDir, iconSourcePath: appIconPath }).then(
      (result) => console.info(LOG_TAG, "AppImage desktop integration", result),
      (error: unknown) => console.warn(LOG_TAG, "AppImage desktop integration failed", { error: errorMessage(error) }),
    );
    return;
  }
  const scheme = DESKTOP_APP_PROTOCOL_SCHEME;
  try {
    // A false result isn't an exception; it shows up only as registered: false in the info
    // message.
    const registered = app.setAsDefaultProtocolClient(scheme);
    console.info(LOG_TAG, "desktop app protocol registration", { scheme, registered });
  } catch (error) {
    console.warn(LOG_TAG, "failed to register desktop app protocol", { scheme, error: errorMessage(error) });
  }
}
