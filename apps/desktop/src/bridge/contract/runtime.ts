import type { DesktopRuntimeCompatibility } from "../../foundation/desktop-runtime-compatibility.ts";
import { question } from "./channel.ts";

/** Channels that `desktopRuntime` offers to the page directly. Its `getCapabilities` has no channel of its own. */
export const runtimeChannels = {
  getCompatibility: question<DesktopRuntimeCompatibility>("desktop-runtime:get-compatibility"),
};
