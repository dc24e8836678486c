/*
 * Answers a page's question about runtime compatibility, computed from the platform's app anew on
 * each request.
 */
import { getDesktopRuntimeCompatibility } from "../../foundation/desktop-runtime-compatibility.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { runtimeChannels } from "../contract/runtime.ts";

export function serveRuntime({ platform, serve }: BridgeContext): void {
  serve(runtimeChannels, { getCompatibility: () => getDesktopRuntimeCompatibility(platform.app) });
}
