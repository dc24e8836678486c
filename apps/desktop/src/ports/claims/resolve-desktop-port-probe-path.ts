import { type NativeHelperPlace, resolveNativeHelperPath } from "../../foundation/resolve-native-helper-path.ts";

export function resolveDesktopPortProbePath(place: NativeHelperPlace): string {
  return resolveNativeHelperPath("port-probe", place);
}
