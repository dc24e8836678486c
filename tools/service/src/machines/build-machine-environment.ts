import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { preloadOwnLocalhost } from "./own-localhost.ts";

/** What the programs of a machine find in their environment. Nothing else of the person's own comes along. */
export function buildMachineEnvironment({ address, homeDir }: { address: string; homeDir: string }): NodeJS.ProcessEnv {
  const { LANG, npm_config_cache, ORVANE_TEST_FILE, PATH, RUSTUP_HOME } = process.env;
  // `npm start` puts the client's own Node before the person's.
  const isNpms = (folder: string) => Number(folder.includes("node_modules"));
  const path = PATH?.split(delimiter)
    .sort((a, b) => isNpms(a) - isNpms(b))
    .join(delimiter);
  return {
    HOME: homeDir,
    LANG,
    // npm installs through a company's proxy, too.
    NODE_USE_SYSTEM_CA: "1",
    // What the person has installed before needn't come again; the user of root's machines may not read it.
    ...(process.getuid?.() !== 0 && {
      npm_config_cache: npm_config_cache ?? join(homedir(), ".npm"),
      RUSTUP_HOME: RUSTUP_HOME ?? join(homedir(), ".rustup"),
    }),
    ORVANE_TEST_FILE,
    PATH: path,
    // Login shells forget the other, and have this in their `.profile`.
    MACHINE_PATH: path,
    // Debian keeps pip from installing anything where packages of its own are.
    PIP_BREAK_SYSTEM_PACKAGES: "1",
    ...preloadOwnLocalhost(address),
  };
}
