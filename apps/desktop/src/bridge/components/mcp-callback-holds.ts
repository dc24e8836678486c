import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { McpCallbackHoldResult } from "../contract/forgebay.ts";
import { missing } from "./operation.ts";

const NO_PORTS = "Desktop port forwarding unavailable.";

/** Ports that wait for an agent's sign-in to call back. A hold ends with the page that asked for it. */
export const mcpCallbackHolds = {
  hold: missing<(request: unknown, owner: { sender: PlatformWebContents }) => Promise<McpCallbackHoldResult>>(NO_PORTS),
  release: missing<(holdId: string) => unknown>(NO_PORTS),
};
