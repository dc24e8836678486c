/*
 * Compiles the port probe to the path that the client resolves for this system and processor, and
 * picks the warning for a failure.
 */
import { resolveDesktopPortProbePath } from "../apps/desktop/src/ports/claims/resolve-desktop-port-probe-path.ts";
import { compileNativeHelper, type HelperPlace } from "./compile-native-helper.ts";

/**
 * `compileNativeHelper` prints a reason and "so" before this text, which therefore starts in lower
 * case.
 */
const MAC_LOSS = "the client can't forward ports to localhost. To install it: xcode-select --install";
const LINUX_LOSS =
  "the client can't say on which address a port is taken. To install it on Debian: sudo apt-get install gcc libc6-dev";

export async function buildPortProbe(place: HelperPlace): Promise<void> {
  const { arch, platform } = process;
  const loss = platform === "darwin" ? MAC_LOSS : LINUX_LOSS;
  await compileNativeHelper(resolveDesktopPortProbePath({ ...place, arch, platform }), {
    options: ["-pthread"],
    loss,
  });
}
