import { resolveDesktopPtyBridgePath } from "../apps/desktop/src/codex-terminal/resolve-desktop-pty-bridge-path.ts";
import { compileNativeHelper, type HelperPlace } from "./compile-native-helper.ts";

export async function buildPtyBridge(place: HelperPlace): Promise<void> {
  const { arch, platform } = process;
  await compileNativeHelper(resolveDesktopPtyBridgePath({ ...place, arch, platform }), {
    // Older systems have the functions for terminals in a library of their own.
    options: ["-lutil"],
    loss: "the client has no terminals for agents.",
  });
}
