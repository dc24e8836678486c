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

/** Signs the user in to AWS, Google Cloud and the MCP servers that their agents use. */
export function createIntegrations({
  accounts: { controlPlaneClient },
  externalOpener: { openValidatedExternalUrlOrThrow },
  platform: { shell },
}: IntegrationsDeps) {
  // Not subject to the client's rules for links: AWS and Google Cloud sign-ins check their pages more strictly.
  const openExternalUrl = (url: string) => shell.openExternal(url);
  const awsIdentityCenter = createDesktopAwsIdentityCenterOauth({
    authorizeBrowserLaunch: controlPlaneClient.authorizeAwsIdentityCenterPkceBrowserLaunch,
    completeAuthorization: controlPlaneClient.completeAwsIdentityCenterPkceAuthorization,
    openExternalUrl,
  });
  const googleCloud = createDesktopGoogleCloudOauth({
    // Google redirects to the service, which needs to know where to redirect the browser from there.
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
