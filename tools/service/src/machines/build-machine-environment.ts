import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { preloadOwnLocalhost } from "./own-localhost.ts";

/** The environment variables of a machine's programs. They get no others from the person's environment. */
export function buildMachineEnvironment({ address, homeDir }: { address: string; homeDir: string }): NodeJS.ProcessEnv {
  const { LANG, npm_config_cache, ORVANE_TEST_FILE, PATH, RUSTUP_HOME } = process.env;
  // `npm start` puts the client's own programs, such as its Node, before the person's. Here they go last.
  const isNpms = (folder: string) => Number(folder.includes("node_modules"));
  const path = PATH?.split(delimiter)
    .sort((a, b) => isNpms(a) - isNpms(b))
    .join(delimiter);
  return {
    HOME: homeDir,
    LANG,
    // Lets npm trust a company's proxy, whose certificate is in the system's store.
    NODE_USE_SYSTEM_CA: "1",
    // Reuses what the person has downloaded before. If root starts the service, its machines' user can't read that.
    ...(process.getuid?.() !== 0 && {
      npm_config_cache: npm_config_cache ?? join(homedir(), ".npm"),
      RUSTUP_HOME: RUSTUP_HOME ?? join(homedir(), ".rustup"),
    }),
    ORVANE_TEST_FILE,
    PATH: path,
    // Login shells reset PATH. Their `.profile` restores it from this.
    MACHINE_PATH: path,
    // Without this, pip refuses to install packages beside Debian's own.
    PIP_BREAK_SYSTEM_PACKAGES: "1",
    ...preloadOwnLocalhost(address),
  };
}
