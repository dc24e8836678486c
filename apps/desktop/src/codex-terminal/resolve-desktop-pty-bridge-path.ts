import { type NativeHelperPlace, resolveNativeHelperPath } from "../foundation/resolve-native-helper-path.ts";

export function resolveDesktopPtyBridgePath(place: NativeHelperPlace): string {
  return resolveNativeHelperPath("pty-bridge", place);
}
