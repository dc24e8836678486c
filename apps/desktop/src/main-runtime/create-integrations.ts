import { createDesktopAwsIdentityCenterOauth } from "../integrations/create-desktop-aws-identity-center-oauth.ts";
import { createDesktopGoogleCloudOauth } from "../integrations/create-desktop-google-cloud-oauth.ts";
import { createDesktopMcpOauth } from "../integrations/mcp-oauth/create-desktop-mcp-oauth.ts";
import type { Platform } from "../platform/platform.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface IntegrationsDeps {
  accounts: Pick<Accounts, "controlPlaneClient">;
  externalOpener: Pick<ExternalOpener, "openValidatedExternalUrlOrThrow">;
  platform: { shell: Pick<Platform["shell"], "openExternal"> };
}

/** Connects outside accounts and servers that people's projects use. */
export function createIntegrations({
  accounts: { controlPlaneClient },
  externalOpener: { openValidatedExternalUrlOrThrow },
  platform: { shell },
}: IntegrationsDeps) {
  // Both check their pages more strictly than the client's rules for links do.
  const openExternalUrl = (url: string) => shell.openExternal(url);
  const awsIdentityCenter = createDesktopAwsIdentityCenterOauth({
    authorizeBrowserLaunch: controlPlaneClient.authorizeAwsIdentityCenterPkceBrowserLaunch,
    completeAuthorization: controlPlaneClient.completeAwsIdentityCenterPkceAuthorization,
    openExternalUrl,
  });
  const googleCloud = createDesktopGoogleCloudOauth({
    // Google returns to the service, which needs to know where to send the browser from there.
    authorizeBrowserLaunch: ({ redirectUri: returnUri, ...launch }) =>
      controlPlaneClient.authorizeGoogleCloudBrowserLaunch({ ...launch, returnUri }),
    completeAuthorization: controlPlaneClient.completeGoogleCloudAuthorization,
    openExternalUrl,
  });
  const mcpOauth = createDesktopMcpOauth({
    controlPlaneClient,
    openExternalUrl: (url) => openValidatedExternalUrlOrThrow(url, "desktop-mcp-oauth"),
  });
  return {
    part: {
      bridge: { awsIdentityCenter, googleCloud, mcpOauth },
      atQuit: {
        "desktopAwsIdentityCenterOauth.close": awsIdentityCenter.close,
        "desktopGoogleCloudOauth.close": googleCloud.close,
      },
      onAccountChange: () => Promise.all([awsIdentityCenter.close(), googleCloud.close(), mcpOauth.close()]),
    } satisfies RuntimePart,
  };
}
