/*
 * Sums up the security rules for one runtime profile as plain data. The lists are copied from the
 * constants that the rules themselves check, so changing the result leaves the rules alone. The
 * flags and texts are written out here and must be kept in step with the rules by hand.
 */
import { type DesktopRuntimeProfile, isProdDesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { DESKTOP_PROD_APP_ORIGINS } from "./app-urls.ts";
import { DESKTOP_AUTH_ROUTE_PREFIXES, EXTERNAL_PROTOCOLS } from "./navigation-policy.ts";

/** What the settings window shows about the client's security rules. */
export interface DesktopSecurityState {
  mode: "production" | "development";
  runtimeProfile: DesktopRuntimeProfile;
  /**
   * Empty in development, where loopback hostnames are accepted instead of listed origins.
   */
  trustedAppOrigins: string[];
  allowsLoopbackAppOrigins: boolean;
  /**
   * Lacks "http:", which is allowed for loopback hosts only and has its own flag below.
   */
  externalOpenProtocols: string[];
  allowsLoopbackExternalHttp: boolean;
  authNavigationRoutePrefixes: string[];
  serverBaseUrl: { editable: boolean; defaultBaseUrl: string; placeholder: string; message: string };
}

export function buildDesktopSecurityState({
  runtimeProfile,
}: {
  runtimeProfile: DesktopRuntimeProfile;
}): DesktopSecurityState {
  // An unknown profile throws here, so it can't pass for development.
  const isProd = isProdDesktopRuntimeProfile(runtimeProfile);
  const [webOrigin] = DESKTOP_PROD_APP_ORIGINS;
  return {
    mode: isProd ? "production" : "development",
    runtimeProfile,
    trustedAppOrigins: isProd ? [...DESKTOP_PROD_APP_ORIGINS] : [],
    allowsLoopbackAppOrigins: !isProd,
    externalOpenProtocols: [...EXTERNAL_PROTOCOLS],
    allowsLoopbackExternalHttp: true,
    authNavigationRoutePrefixes: [...DESKTOP_AUTH_ROUTE_PREFIXES],
    serverBaseUrl: isProd
      ? {
          editable: false,
          defaultBaseUrl: webOrigin,
          placeholder: webOrigin,
          message: `Production desktop builds are pinned to ${webOrigin}/desktop and always use the production daemon socket.`,
        }
      : {
          editable: true,
          defaultBaseUrl: "http://localhost:5173",
          placeholder: "http://localhost:5173 or http://127.0.0.1:4173",
          message: "Desktop dev builds only accept loopback desktop URLs and always use the dev daemon socket.",
        },
  };
}
