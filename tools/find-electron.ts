import { createRequire } from "node:module";
import { hasSandbox } from "./shell/src/browser/chromium/has-sandbox.ts";

export interface Electron {
  program: string;
  switches: string[];
}

/** Electron's program where there is a screen for its windows; it is fetched at its first use. */
export function findElectron(): Electron | null {
  const { CI, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (CI || (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)) return null;
  // Its installer looks through Rosetta, while all other programs of the packages are for this Node's processor.
  process.env.npm_config_arch ??= process.arch;
  try {
    const program: string = createRequire(import.meta.url)("electron");
    return { program, switches: process.platform === "linux" ? findLinuxSwitches(program) : [] };
  } catch (error) {
    console.warn(`Electron is not available: ${error instanceof Error ? error.message : error}`);
    return null;
  }
}

function findLinuxSwitches(program: string): string[] {
  return [
    // It ends at once where it can't have its sandbox and nobody has said that it shall do without.
    ...(hasSandbox(program) ? [] : ["--no-sandbox"]),
    // Wayland gives windows neither a place nor the focus; its desktops serve X11 as well.
    ...(process.env.DISPLAY ? ["--ozone-platform=x11"] : []),
  ];
}
