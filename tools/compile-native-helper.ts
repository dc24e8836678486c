import { execFile } from "node:child_process";
import { mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import type { NativeHelperPlace } from "../apps/desktop/src/foundation/resolve-native-helper-path.ts";

export type HelperPlace = Pick<NativeHelperPlace, "appDir" | "isPackaged" | "resourcesPath">;

/** Compiles one of the programs in `native` for this computer. Where that can't be done, the client goes without. */
export async function compileNativeHelper(
  program: string,
  { options, loss }: { options: string[]; loss: string },
): Promise<void> {
  const source = fileURLToPath(new URL(`../native/${basename(program)}.c`, import.meta.url));
  // Renamed once it's complete, so that a client which runs from this folder finds the old program or the new one.
  const compiled = `${program}.${process.pid}`;
  await mkdir(dirname(program), { recursive: true });
  try {
    await promisify(execFile)("cc", ["-O2", "-Wall", "-Wextra", "-o", compiled, source, ...options]);
    await rename(compiled, program);
  } catch (error) {
    await rm(compiled, { force: true });
    const { code, stderr } = error as { code?: unknown; stderr?: string };
    const reason = code === "ENOENT" ? "The C compiler cc is missing" : `cc failed (${stderr?.trim() || error})`;
    console.warn(`${reason}, so ${loss}`);
  }
}
