import type { PlatformDisplay } from "../../../../apps/desktop/src/platform/system.ts";
import { callClient } from "../call-client.ts";
import type { Outside } from "../electron.ts";
import type { PowerChange } from "../system/power.ts";

/** The computer's state. What is left out stays as it is. */
export interface Surroundings {
  darkMode?: boolean;
  displays?: PlatformDisplay[];
  encryptionAvailable?: boolean;
  idleSeconds?: number;
}

export type Controls = ReturnType<typeof createControls>;

/** Controls that only this shell has, and not Electron, such as changes to the computer around the client. */
export function createControls(outside: Outside) {
  const { browser, power, safeStorage, screens, theme } = outside;

  return {
    setSurroundings({ darkMode, displays, encryptionAvailable, idleSeconds }: Surroundings) {
      if (darkMode !== undefined) theme.setSystemDark(darkMode);
      if (displays) screens.setDisplays(displays);
      if (encryptionAvailable !== undefined) safeStorage.setAvailable(encryptionAvailable);
      if (idleSeconds !== undefined) power.setIdleSeconds(idleSeconds);
    },
    changePower: (change: PowerChange) => callClient(() => power.change(change)),
    /** A PNG in Base64: the window's page with its visible views over it. */
    picture: async (windowId: number) => (await browser.picture(windowId)).toString("base64"),
    inspectorUrl: (page: number) => browser.inspectorUrl(page),
  };
}
