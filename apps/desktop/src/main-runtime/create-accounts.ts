import { createTurns } from "@orvane/forgebay-core/create-turns";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import { resolveDesktopControlPlaneBaseUrl } from "../foundation/service-urls.ts";
import type { Platform } from "../platform/platform.ts";
import { createAccountScopeResolver } from "../service-client/account-scope.ts";
import { createDesktopControlPlaneClient } from "../service-client/control-plane-client.ts";
import {
  createDesktopOnboardingStateStore,
  resolveDesktopOnboardingStatePath,
} from "../settings/onboarding-state-store.ts";
import { createDesktopAuthStorage, resolveDesktopAuthStoragePath } from "../sign-in/auth-storage.ts";
import { signInWithDesktopBrowser } from "../sign-in/browser-sign-in.ts";
import { type AuthStorageProblemDeps, createAuthStorageProblemReport } from "../sign-in/report-auth-storage-problem.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface AccountsDeps extends Pick<AuthStorageProblemDeps, "getMainWindow" | "requestAppRestart"> {
  crashReports: Pick<CrashReporter, "captureException" | "syncViewer">;
  env: NodeJS.ProcessEnv;
  /** Runs when another user is signed in, or nobody any more. */
  onAccountChange(): void;
  /** Runs after each write to the stored sign-in. */
  onAuthChange(): void;
  platform: Pick<Platform, "app" | "dialog" | "safeStorage">;
  systemPlatform?: NodeJS.Platform;
}

export type Accounts = ReturnType<typeof createAccounts>;

/** Who is signed in: the stored tokens, the service's client that uses them, and the account's local state. */
export function createAccounts({
  crashReports,
  env,
  getMainWindow,
  onAccountChange,
  onAuthChange,
  platform: { app, dialog, safeStorage },
  requestAppRestart,
  systemPlatform = process.platform,
}: AccountsDeps) {
  const { isPackaged } = app;
  const userDataPath = app.getPath("userData");
  const onStorageProblem = createAuthStorageProblemReport({ crashReports, dialog, getMainWindow, requestAppRestart });
  const authStorage = createDesktopAuthStorage(resolveDesktopAuthStoragePath(userDataPath), {
    // Only macOS protects the encryption key with a keychain. Elsewhere, only the user can read the file anyway.
    encryption:
      systemPlatform === "darwin" ? { safeStorage, whenReady: () => app.whenReady(), onStorageProblem } : null,
    onWrite: onAuthChange,
  });
  const controlPlaneClient = createDesktopControlPlaneClient({ desktopAuthStorage: authStorage, isPackaged });
  const onboardingStore = createDesktopOnboardingStateStore({
    statePath: resolveDesktopOnboardingStatePath(userDataPath),
    readViewerUserId: controlPlaneClient.readStoredViewerUserId,
  });
  const looks = createTurns();
  let viewer: string | null | undefined;
  void followViewer();

  /** The user's home folder, where the accounts' local state is. */
  const homeDir = env.HOME?.trim() ? env.HOME : undefined;
  return {
    homeDir,
    resolveDesktopAccountScope: createAccountScopeResolver({
      appDir: app.getAppPath(),
      crashReports,
      homeDir,
      isPackaged,
      controlPlaneClient,
    }),
    controlPlaneClient,
    part: {
      bridge: {
        authStorage: { ...authStorage, getItem: controlPlaneClient.readForPage },
        browserSignIn: {
          resolveDesktopControlPlaneBaseUrl: () => resolveDesktopControlPlaneBaseUrl({ isPackaged }),
          signInWithDesktopBrowser,
        },
        controlPlaneClient,
        onboardingStore,
      },
      whenReady: { "authStorage.migrateLegacyFile": migrateLegacyFile },
      atQuit: { "desktopControlPlaneClient.close": controlPlaneClient.close },
      onAuthChange: followViewer,
    } satisfies RuntimePart,
  };

  async function migrateLegacyFile(): Promise<void> {
    try {
      await authStorage.migrateLegacyFile();
    } catch (error) {
      console.error("[desktop-auth] storage encryption failed", { error: errorMessage(error) });
    }
  }

  /** Finds out who is signed in. Calls run one after another, so that the latest result counts. */
  function followViewer(): Promise<void> {
    return looks.take(async () => {
      try {
        const before = viewer;
        viewer = await controlPlaneClient.readStoredViewerUserId();
        // The stored sign-in is enough: crash reports name the user even if this run never contacts the service.
        crashReports.syncViewer(viewer ? { userId: viewer, email: null } : null);
        if (before !== undefined && before !== viewer) onAccountChange();
      } catch (error) {
        console.warn("[desktop-sentry] stored viewer sync failed", { error: errorMessage(error) });
      }
    });
  }
}
