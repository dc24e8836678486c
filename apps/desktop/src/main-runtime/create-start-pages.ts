/*
 * Works out the default start page, and hands it to the launch URL handling together with the
 * command line and the queue of protocol links. That handling asks for windows through a getter,
 * so it can be built before there are any, and a link that comes early stays pending. Registration
 * for the protocol waits until the platform is ready.
 */
import { findOwnAppImage } from "../foundation/find-own-app-image.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { resolveDefaultStartUrl } from "../launch-urls/default-start-url.ts";
import { createLaunchUrls } from "../launch-urls/launch-urls.ts";
import type { ProtocolUrlQueue } from "../launch-urls/protocol-url-queue.ts";
import { registerDesktopAppProtocolClient } from "../launch-urls/register-desktop-app-protocol-client.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface StartPagesDeps extends Pick<WindowAccess, "getReadyWindows"> {
  appIconPath: string;
  argv: readonly string[];
  env: NodeJS.ProcessEnv;
  platform: { app: PlatformApp };
  /**
   * May already hold links when it is passed in; these become pending launch URLs.
   */
  protocolUrls: ProtocolUrlQueue;
  runtimeProfile: DesktopRuntimeProfile;
}

/** Which page the client opens at: its own, or the one that a link or the command line names. */
export function createStartPages(deps: StartPagesDeps) {
  const { appIconPath, argv, env, getReadyWindows, platform, protocolUrls, runtimeProfile } = deps;
  const { app } = platform;
  // Worked out once and also returned, so other parts can use the same page as the launch URLs do.
  const defaultStartUrl = resolveDefaultStartUrl({ env, runtimeProfile });
  const launchUrls = createLaunchUrls({
    argv,
    defaultStartUrl,
    getReadyWindows,
    protocolUrls,
    runtimeProfile,
  });
  return {
    defaultStartUrl,
    launchUrls,
    part: {
      bridge: { launchUrls },
      whenReady: {
        "protocolClient.register": () =>
          registerDesktopAppProtocolClient({
            app,
            appIconPath,
            appImagePath: findOwnAppImage(env),
            argv,
            env,
            homeDir: env.HOME,
          }),
      },
    } satisfies RuntimePart,
  };
}
