import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";
import { uploadDesktopObjectTransferFromLocalFile } from "../attachments/object-transfers/upload-desktop-object-transfer-from-local-file.ts";
import {
  createDesktopComputerAccessRuntime,
  type DesktopComputerAccessRuntimeDeps,
} from "../computer-access/create-desktop-computer-access-runtime.ts";
import type { MainWindowServices } from "../windows/main-window-services.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface ComputerAccessDeps
  extends Pick<
    DesktopComputerAccessRuntimeDeps,
    "getWindowRuntime" | "platform" | "setComputerAccessMenu" | "srcDir" | "systemPlatform"
  > {
  accounts: Pick<Accounts, "controlPlaneClient">;
  mainWindowServices: Pick<MainWindowServices, "ensureSettingsWindow">;
}

/** Lets agents ask to run commands and to get files on this computer. Installed clients offer this only on macOS. */
export function createComputerAccess({ accounts, mainWindowServices, ...deps }: ComputerAccessDeps) {
  const { platform, systemPlatform = process.platform } = deps;
  const isAvailable = systemPlatform === "darwin" || !platform.app.isPackaged;
  const runtime = isAvailable
    ? createDesktopComputerAccessRuntime({
        ...deps,
        controlPlaneClient: accounts.controlPlaneClient,
        fetchImpl: fetchWithSystemTrust,
        openComputerAccessSettings: () => mainWindowServices.ensureSettingsWindow({ section: "computer-access" }),
        uploadFile: uploadDesktopObjectTransferFromLocalFile,
      })
    : null;
  return {
    part: {
      bridge: { computerAccess: runtime?.service ?? null },
      whenReady: { "computerAccess.start": () => logFailure("start failed", runtime?.start) },
      atQuit: { "desktopComputerAccessRuntime.stop": () => runtime?.stop() },
      onAuthChange: () => logFailure("account sync failed", runtime?.handleAuthChange),
    } satisfies RuntimePart,
  };
}

async function logFailure(what: string, step?: () => Promise<void>): Promise<void> {
  try {
    await step?.();
  } catch (error) {
    console.error(`[desktop-computer-access] ${what}`, { error: errorMessage(error) });
  }
}
