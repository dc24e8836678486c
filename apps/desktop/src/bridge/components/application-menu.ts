import type { DesktopSelectedForgebayState } from "../contract/forgebay.ts";
import type { SupportImpersonationMenuState } from "../contract/shell.ts";
import { missing } from "./operation.ts";

const NO_MENU = "Desktop application menu unavailable.";

/** What pages tell the application menu. */
export const applicationMenu = {
  syncSelectedForgebayMenuAlias: missing<(alias: string) => void>(NO_MENU),
  updateSelectedForgebayMenuState: missing<(state: DesktopSelectedForgebayState | null) => void>(NO_MENU),
  updateSupportImpersonationMenuState: missing<(state: SupportImpersonationMenuState | null) => void>(NO_MENU),
};
