import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { CrashReporter } from "../../foundation/crash-reporting.ts";
import type { PlatformApp } from "../../platform/app.ts";
import type { PlatformSafeStorage } from "../../platform/system.ts";
import {
  createDesktopOnboardingStateStore,
  resolveDesktopOnboardingStatePath,
} from "../../settings/onboarding-state-store.ts";
import { createDesktopAuthStorage, resolveDesktopAuthStoragePath } from "../../sign-in/auth-storage.ts";
import type { DesktopAuthStorageEncryption } from "../../sign-in/encrypted-token-file.ts";
import { createDesktopControlPlaneClient } from "../service-client/control-plane-client.ts";

export interface AccountsDeps {
  app: Pick<PlatformApp, "getPath" | "isPackaged" | "whenReady">;
  crashReports: Pick<CrashReporter, "syncViewer">;
  onStorageProblem: DesktopAuthStorageEncryption["onStorageProblem"];
  platform: NodeJS.Platform;
  safeStorage: PlatformSafeStorage;
}

/** Who is signed in: the stored tokens, the service's client that uses them, and what follows the account. */
export function createAccounts({ app, crashReports, onStorageProblem, platform, safeStorage }: AccountsDeps) {
  const userDataPath = app.getPath("userData");
  const authStorage = createDesktopAuthStorage(resolveDesktopAuthStoragePath(userDataPath), {
    // Elsewhere no keychain guards the key, and the file is private already.
    encryption: platform === "darwin" ? { safeStorage, whenReady: () => app.whenReady(), onStorageProblem } : null,
    onWrite: () => void syncCrashReportViewer(),
  });
  app
    .whenReady()
    .then(authStorage.migrateLegacyFile)
    .catch((error: unknown) =>
      console.error("[desktop-auth] storage encryption failed", { error: errorMessage(error) }),
    );
  const serviceClient = createDesktopControlPlaneClient({
    desktopAuthStorage: authStorage,
    isPackaged: app.isPackaged,
  });
  const onboardingStore = createDesktopOnboardingStateStore({
    statePath: resolveDesktopOnboardingStatePath(userDataPath),
    readViewerUserId: serviceClient.readStoredViewerUserId,
  });
  void syncCrashReportViewer();
  return { authStorage, onboardingStore, serviceClient };

  /** Without a request, so that reports of a run that never needs the service carry the user too. */
  async function syncCrashReportViewer(): Promise<void> {
    try {
      const userId = await serviceClient.readStoredViewerUserId();
      crashReports.syncViewer(userId ? { userId, email: null } : null);
    } catch (error) {
      console.warn("[desktop-sentry] stored viewer sync failed", { error: errorMessage(error) });
    }
  }
}
