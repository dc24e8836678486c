import { createRequire } from "node:module";
import { hasSandbox } from "./shell/src/browser/chromium/has-sandbox.ts";

export interface Electron {
  program: string;
  switches: string[];
}

/** Finds Electron if there is a screen for its windows. The first use downloads it. */
export function findElectron(): Electron | null {
  const { CI, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (CI || (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)) return null;
  // Under Rosetta, Electron's installer would pick the Mac's real processor, unlike all other packages.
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
    // Electron exits at once if it can't have its sandbox and isn't told to do without.
    ...(hasSandbox(program) ? [] : ["--no-sandbox"]),
    // Prefers X11, which Wayland desktops offer, too: under Wayland, programs can't place or focus their windows.
    ...(process.env.DISPLAY ? ["--ozone-platform=x11"] : []),
  ];
}
