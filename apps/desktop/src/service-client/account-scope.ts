import {
  createForgebayAccountScope,
  type ForgebayAccountScope,
  readForgebayAccountActiveConvexTarget,
  writeForgebayAccountMetadata,
} from "@orvane/forgebay-core/account-scope";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import { resolveDesktopDevRepoRoot } from "../foundation/development-repository.ts";
import { AUTH_MISSING_MESSAGE } from "./account-connection.ts";
import type { DesktopControlPlaneClient } from "./control-plane-client.ts";

export interface AccountScopeDeps {
  appDir: string;
  crashReports: Pick<CrashReporter, "syncViewer">;
  homeDir: string | undefined;
  isPackaged: boolean;
  controlPlaneClient: Pick<DesktopControlPlaneClient, "fetchViewerIdentity">;
}

/** Asks the service on every call who is signed in: an operation may touch only that person's local state. */
export function createAccountScopeResolver({
  appDir,
  crashReports,
  homeDir,
  isPackaged,
  controlPlaneClient,
}: AccountScopeDeps) {
  return async function resolveDesktopAccountScope(): Promise<ForgebayAccountScope> {
    const viewer = await controlPlaneClient.fetchViewerIdentity().catch((error: unknown) => {
      if (errorMessage(error) === AUTH_MISSING_MESSAGE) return null;
      throw error;
    });
    if (!viewer) throw new Error("Sign in to Orvane before using local project state.");
    const { email, userId } = viewer;
    crashReports.syncViewer({ userId, email });
    const accountScope = createForgebayAccountScope({
      activeConvexTarget: isPackaged
        ? null
        : await readForgebayAccountActiveConvexTarget({ repoRoot: resolveDesktopDevRepoRoot({ appDir }) }),
      email,
      viewerUserId: userId,
    });
    // Ignores a failure: on a full disk, the operation that asks for the scope may be the one that frees space.
    await writeForgebayAccountMetadata({ accountScope, homeDir }).catch(() => {});
    return accountScope;
  };
}
