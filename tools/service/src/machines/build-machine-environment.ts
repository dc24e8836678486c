import { preloadOwnLocalhost } from "./own-localhost.ts";

/** What the programs of a machine find in their environment. Nothing else of the person's own comes along. */
export function buildMachineEnvironment(place: {
  address: string;
  /** Where the machine may keep files of its own. */
  folder: string;
  homeDir: string;
}): NodeJS.ProcessEnv {
  const { LANG, ORVANE_TEST_FILE, PATH } = process.env;
  return {
    HOME: place.homeDir,
    LANG,
    // npm installs through a company's proxy, too.
    NODE_USE_SYSTEM_CA: "1",
    ORVANE_TEST_FILE,
    PATH,
    // Debian keeps pip from installing anything where packages of its own are.
    PIP_BREAK_SYSTEM_PACKAGES: "1",
    ...preloadOwnLocalhost(place),
  };
}
