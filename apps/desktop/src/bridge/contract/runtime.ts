import type { DesktopRuntimeCompatibility } from "../../foundation/desktop-runtime-compatibility.ts";
import { question } from "./channel.ts";

/** `desktopRuntime`, which adds `getCapabilities` */
export const runtimeChannels = {
  getCompatibility: question<DesktopRuntimeCompatibility>("desktop-runtime:get-compatibility"),
};
