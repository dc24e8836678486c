/*
 * Compiles a shared library on Linux and does nothing elsewhere; if the compiler fails, the build
 * goes on with a warning about the loss.
 */
import { compileNativeHelper } from "./compile-native-helper.ts";
import { OWN_LOCALHOST_LIBRARY } from "./service/src/machines/own-localhost.ts";

export async function buildOwnLocalhost(): Promise<void> {
  if (process.platform !== "linux") return;
  await compileNativeHelper(OWN_LOCALHOST_LIBRARY, {
    options: ["-shared", "-fPIC", "-ldl"],
    loss:
      "servers on practice machines that don't follow HOST stay without a page. To install it on Debian: " +
      "sudo apt-get install gcc libc6-dev",
  });
}
