/*
 * Builds the desktop runtime by calling a row of `create...` functions and passing their results
 * through `add`, which hands back what later parts need. Results flow downwards as arguments, and
 * what an early part needs from a later one is wrapped in an arrow function, so the order of the
 * calls matters. Once the windows are built, their runtime is set, the ready steps are chained to
 * the platform's ready promise, and the application's events are connected.
 */
import { resolveForgebayProfile } from "@orvane/forgebay-core/state-directory";
import { registerDesktopIpc } from "../bridge/register-desktop-ipc.ts";
import type { CrashReporter } from "../foundation/crash-reporter.ts";
import { createFilePicker } from "../foundation/create-file-picker.ts";
import { assertDesktopForgebayStateProfile, type DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { ProtocolUrlQueue } from "../launch-urls/protocol-url-queue.ts";
import { followAppLifecycle } from "../lifecycle/follow-app-lifecycle.ts";
import type { Platform } from "../platform/platform.ts";
import { createExternalOpener } from "../security/external-opener.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { createMainWindowServices } from "../windows/main-window-services.ts";
import { createWindowAccess } from "../windows/window-access.ts";
import { createAccounts } from "./create-accounts.ts";
import { createAgentAuth } from "./create-agent-auth.ts";
import { createAttachments } from "./create-attachments.ts";
import { createCodexTerminal } from "./create-codex-terminal.ts";
import { createComputerAccess } from "./create-computer-access.ts";
import { createDesktopSurfaces } from "./create-desktop-surfaces.ts";
import { createEmbeddedIde } from "./create-embedded-ide.ts";
import { createIntegrations } from "./create-integrations.ts";
import { createLifecycle } from "./create-lifecycle.ts";
import { createPasskeys } from "./create-passkeys.ts";
import { createPorts } from "./create-ports.ts";
import { createProjects } from "./create-projects.ts";
import { createSettings } from "./create-settings.ts";
import { createStartPages } from "./create-start-pages.ts";
import { createUpdates } from "./create-updates.ts";
import { createWindows } from "./create-windows.ts";
import { createRuntimeParts, type RuntimePart } from "./runtime-parts.ts";

export interface MainRuntimeInputs {
  appIconPath: string;
  crashReports: CrashReporter;
  desktopUpdater: DesktopUpdater;
  dockIconPath: string | null;
  platform: Platform;
  protocolUrls: ProtocolUrlQueue;
  runtimeProfile: DesktopRuntimeProfile;
  srcDir: string;
}

/**
 * Puts the main process together, in one synchronous step: a component built early reaches a later one only through a
 * function that looks it up when called. Resolves when the main window is there.
 */
export function initializeDesktopMainRuntime(inputs: MainRuntimeInputs): Promise<void> {
  const { crashReports, platform, runtimeProfile } = inputs;
  // Comes before any part is built, and what it throws leaves this call at once, not as a
  // rejection of the returned promise.
  assertDesktopForgebayStateProfile({ runtimeProfile, forgebayProfile: resolveForgebayProfile() });

  const { add, getComponents, getQuitSteps, runReadySteps, tell } = createRuntimeParts();
  // The setter and `withholdWindows` are split off, so that `core`, which goes to nearly every
  // part, carries only the rest of the window access.
  const { setWindowRuntime, withholdWindows, ...windowAccess } = createWindowAccess(platform.app);
  const pickFiles = createFilePicker(platform.dialog);
  const core = { ...inputs, ...windowAccess, argv: process.argv, env: process.env, pickFiles };
  const externalOpener = createExternalOpener(platform);
  const mainWindowServices = createMainWindowServices({ ...core, app: platform.app, net: platform.net });

  add(createAttachments(core));
  const { defaultStartUrl, launchUrls } = add(createStartPages(core));
  const accounts = add(
    createAccounts({
      ...core,
      onAccountChange: () => tell("onAccountChange"),
      onAuthChange: () => tell("onAuthChange"),
      // `requestAppRestart` is a `const` from further down: calling this before `createLifecycle`
      // has returned would throw a ReferenceError. The written return type also keeps TypeScript
      // from having to infer `accounts` by way of a value that is itself built from `accounts`.
      requestAppRestart: (request): boolean => requestAppRestart(request),
    }),
  );
  const { closeCodexTerminals } = add(createCodexTerminal({ ...core, accounts }));
  const { hasActiveLocalWork } = add(
    createProjects({
      ...core,
      accounts,
      forgetProjectPorts: (projectFingerprint): Promise<void> => ports.forgetProject(projectFingerprint),
    }),
  );
  const settings = add(
    createSettings({
      ...core,
      defaultStartUrl,
      onSettingsBroadcast() {
        // Both names are bound further down, so a broadcast during `createSettings` itself would
        // throw. The badge goes first, and if it throws, the passkeys aren't refreshed.
        unreadBadge.applyDesktopUnreadThreadBadge();
        refreshPasskeys();
      },
    }),
  );
  const { refreshPasskeys } = add(createPasskeys({ ...core, accounts, settings }));
  const { quit, requestAppRestart, ...lifecycle } = add(
    createLifecycle({
      ...core,
      cleanUpSteps: getQuitSteps,
      getConnectionState: accounts.controlPlaneClient.getConnectionState,
      launchUrls,
    }),
  );
  const { applicationMenu, selectedAlias, unreadBadge } = add(
    createDesktopSurfaces({
      ...core,
      closeCodexTerminals,
      embeddedIde: {
        // The IDE needs the ports, and the ports need `selectedAlias` from this very call; looking
        // `embeddedIde` up at each use breaks that circle.
        ownsWebContents: (page): boolean => embeddedIde.ownsWebContents(page),
        reload: (options): boolean => embeddedIde.reload(options),
      },
      forgetSession: accounts.controlPlaneClient.forgetSession,
      mainWindowServices,
      onSelectedAliasChange: (alias) => ports.followSelectedAlias(alias),
      quit,
      settings,
    }),
  );
  const ports = add(
    createPorts({ ...core, accounts, externalOpener, mainWindowServices, quit, selectedAlias, settings }),
  );
  const { embeddedIde } = add(createEmbeddedIde({ ...core, ...ports, accounts, externalOpener, settings }));
  add(createAgentAuth({ ...core, ...ports, accounts, externalOpener }));
  add(createIntegrations({ ...core, accounts, externalOpener }));
  const { getRendererDesktopUpdaterState } = add(
    createUpdates({
      ...core,
      hasActiveLocalWork,
      rebuildApplicationMenu: applicationMenu.buildApplicationMenu,
    }),
  );
  const { senders, sessionSecurity, windowRuntime } = add(
    createWindows({
      ...core,
      externalOpener,
      getDesktopUpdaterState: getRendererDesktopUpdaterState,
      launchUrls,
      onMainWindowUrlChange: selectedAlias.syncSelectedAliasFromUrl,
      quit,
      settings,
    }),
  );
  setWindowRuntime(windowRuntime);
  add(createComputerAccess({ ...core, ...ports, accounts, mainWindowServices }));
  // `getComponents` is called inside the ready step, after this whole function has run, so by then
  // every `add` above and this one are done.
  add({
    part: {
      bridge: { crashReporting: crashReports, externalOpener, mainWindowServices },
      whenReady: { "bridge.register": () => registerDesktopIpc({ ...core, components: getComponents(), senders }) },
    } satisfies RuntimePart,
  });

  const started = platform.app.whenReady().then(runReadySteps);
  // A side branch: windows are withheld when a ready step fails, yet `started` itself is returned
  // and rejects for the caller as well.
  started.catch(withholdWindows);
  // Registers its own ready callbacks after `runReadySteps` has been chained, so the ready steps
  // begin before the first windows are created.
  followAppLifecycle({ ...core, ...lifecycle, quit, sessionSecurity });
  return started;
}
