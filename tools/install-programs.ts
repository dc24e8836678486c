import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { findPostgresProgram } from "./find-postgres-program.ts";
import { findChromium } from "./shell/src/browser/chromium/find-chromium.ts";

/** What runs need of the system, by the name of its Debian package, and whether it is there. */
const programs = {
  // When there is none, only a name is left.
  chromium: () => !!process.env.ORVANE_CHROMIUM || isAbsolute(findChromium()),
  curl: () => !spawnSync("curl", ["--version"]).error,
  "git-lfs": () => !spawnSync("git-lfs", ["version"]).error,
  gnupg: () => !spawnSync("gpgconf", ["--version"]).error && !spawnSync("gpg", ["--version"]).error,
  openssl: () => !spawnSync("openssl", ["version"]).error,
  // It prints how it is used.
  "openssh-client": () => !spawnSync("ssh-keygen", ["-?"]).error,
  postgresql: () => !spawnSync(findPostgresProgram("initdb"), ["--version"]).error,
  // Many people's programs are searched for elsewhere.
  "openssh-server": () => existsSync("/usr/sbin/sshd"),
};

/** Installs what is missing where that takes no password, else says what to do and ends the process. */
export function installPrograms(names: (keyof typeof programs)[]): void {
  const missing = names.filter((name) => !programs[name]());
  if (missing.length === 0) return;
  const list = missing.join(" and ");
  if (process.getuid?.() === 0) {
    console.log(`Installing ${list} …`);
    if (runAptGet("update") && runAptGet("install", "-y", ...missing)) return;
  }
  console.error(`Orvane needs ${list}. On Debian: sudo apt-get install ${missing.join(" ")}`);
  if (missing.includes("chromium")) console.error("ORVANE_CHROMIUM can also name a Chromium or Chrome.");
  process.exit(1);
}

function runAptGet(...args: string[]): boolean {
  return spawnSync("apt-get", ["-qq", ...args], { stdio: "inherit" }).status === 0;
}
