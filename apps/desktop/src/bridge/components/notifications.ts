import type { ThreadReadyNotification } from "../contract/shell.ts";
import { missing } from "./operation.ts";

export const notifications = {
  hideThreadReadyNotification: missing<(clientThreadId: string) => unknown>("Desktop notifications unavailable."),
  showThreadReadyNotification: missing<(notification: ThreadReadyNotification) => unknown>(
    "Desktop notifications unavailable.",
  ),
};
