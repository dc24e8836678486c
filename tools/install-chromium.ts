import { spawnSync } from "node:child_process";
import { isAbsolute } from "node:path";
import { findChromium } from "./shell/src/browser/chromium/find-chromium.ts";

/** Installs Chromium where that takes no password, else says what to do and ends the process. */
export function installChromium(): void {
  // When there is none, only a name is left.
  if (process.env.ORVANE_CHROMIUM || isAbsolute(findChromium())) return;
  if (process.getuid?.() === 0) {
    console.log("Installing Chromium …");
    if (runAptGet("update") && runAptGet("install", "-y", "chromium")) return;
  }
  console.error(
    "Orvane needs Chromium. Install it (on Debian: sudo apt-get install chromium) or name it in ORVANE_CHROMIUM.",
  );
  process.exit(1);
}

function runAptGet(...args: string[]): boolean {
  return spawnSync("apt-get", ["-qq", ...args], { stdio: "inherit" }).status === 0;
}
