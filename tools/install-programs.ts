import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { findPostgresProgram } from "./find-postgres-program.ts";
import { findChromium } from "./shell/src/browser/chromium/find-chromium.ts";

/** The system's programs that may be needed, by the names of their Debian packages, and whether each is installed. */
const programs = {
  "gcc libc6-dev": () => !spawnSync("cc", ["--version"]).error,
  // If there is none, `findChromium` returns only a name.
  chromium: () => !!process.env.ORVANE_CHROMIUM || isAbsolute(findChromium()),
  curl: () => !spawnSync("curl", ["--version"]).error,
  "git-lfs": () => !spawnSync("git-lfs", ["version"]).error,
  gnupg: () => !spawnSync("gpgconf", ["--version"]).error && !spawnSync("gpg", ["--version"]).error,
  openssl: () => !spawnSync("openssl", ["version"]).error,
  // With this argument, the program only prints its usage.
  "openssh-client": () => !spawnSync("ssh-keygen", ["-?"]).error,
  postgresql: () => !spawnSync(findPostgresProgram("initdb"), ["--version"]).error,
  // Many people's PATH doesn't include this folder.
  "openssh-server": () => existsSync("/usr/sbin/sshd"),
};

type ProgramName = keyof typeof programs;

/** Pages in Chromium need the fonts, and projects' programs the certificates. Debian only recommends them. */
const besideChromium = ["ca-certificates", "fonts-dejavu-core", "fonts-liberation"];

const listing = new Intl.ListFormat("en-GB");

/**
 * Installs missing programs if that takes no password. Otherwise, it prints what to install and ends the process,
 * unless only `wanted` programs are missing: a run does less without them, and says so itself.
 */
export function installPrograms(needed: ProgramName[], wanted: ProgramName[] = []): void {
  const missing = listMissing([...needed, ...wanted]);
  if (missing.length === 0) return;
  if (process.getuid?.() === 0) {
    console.log(`Installing ${listing.format(missing)} …`);
    const packages = [...missing.join(" ").split(" "), ...(missing.includes("chromium") ? besideChromium : [])];
    // Leaves out what Debian only recommends, such as avahi, which announces the computer to others.
    if (runAptGet("update") && runAptGet("install", "-y", "--no-install-recommends", ...packages)) return;
  }
  const lacking = listMissing(needed);
  if (lacking.length === 0) return;
  console.error(`Orvane needs ${listing.format(lacking)}. On Debian: sudo apt-get install ${missing.join(" ")}`);
  if (lacking.includes("chromium")) console.error("ORVANE_CHROMIUM can also name a Chromium or Chrome.");
  process.exit(1);
}

function listMissing(names: ProgramName[]): ProgramName[] {
  return names.filter((name) => !programs[name]());
}

function runAptGet(...args: string[]): boolean {
  // By default, packages may ask for settings, such as the time zone, and wait for the answer.
  const env = { DEBIAN_FRONTEND: "noninteractive", ...process.env };
  return spawnSync("apt-get", ["-qq", ...args], { env, stdio: "inherit" }).status === 0;
}
