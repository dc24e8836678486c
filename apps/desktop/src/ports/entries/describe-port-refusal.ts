import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { FOREIGN_FOLDER_CODE } from "@orvane/forgebay-core/own-folder";
import { LOW_PORT_NEEDS_RULE_CODE, MIN_UNPRIVILEGED_PORT } from "../claims/create-desktop-localhost-port-listener.ts";
import { EDITOR_PORT_CODE } from "../claims/create-localhost-port-check.ts";
import { LOW_PORT_RELAY_FAILED_CODE } from "../claims/launchd/create-launchd-localhost-port-listener.ts";
import { LOG_TAG } from "../log-tag.ts";

/** Tells people why a local port can't be claimed. Null for an error that has no text here, such as a port in use. */
export function describePortRefusal(error: unknown, localPort: number): string | null {
  const { code } = error as { code?: unknown };
  switch (code) {
    case LOW_PORT_NEEDS_RULE_CODE:
      return `Add a rule in Configure port forwarding to use localhost:${localPort}.`;
    case LOW_PORT_RELAY_FAILED_CODE:
      console.error(LOG_TAG, "low port relay failed", { localPort, error: errorMessage(error) });
      return `Orvane couldn't open localhost:${localPort} on this computer.`;
    case EDITOR_PORT_CODE:
      return `Orvane keeps localhost:${localPort} for its editor.`;
    case FOREIGN_FOLDER_CODE:
      return `${errorMessage(error)} Ask them or an administrator to remove it.`;
    default:
      if (code !== "EACCES" || localPort >= MIN_UNPRIVILEGED_PORT) return null;
      return "This computer doesn't let Orvane use localhost ports below 1024.";
  }
}
