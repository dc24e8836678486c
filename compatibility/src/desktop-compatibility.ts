/*
 * Fixes two compatibility numbers while the module loads. One comes from the build settings and
 * the other from the process environment. Both go through the same parser, so a non-blank value
 * without a leading non-negative integer makes the import itself throw.
 */
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { parseNonNegativeIntegerEnv } from "./parse-non-negative-integer-env.ts";

const DEFAULT_DESKTOP_BRIDGE_CONTRACT_VERSION = 0;
const DEFAULT_WEB_CONVEX_COMPATIBILITY_EPOCH = 0;
const EPOCH_VARIABLE = "ORVANE_WEB_CONVEX_COMPATIBILITY_EPOCH";

/** Version of what the client offers to the web application's page. */
export const DESKTOP_BRIDGE_CONTRACT_VERSION = parseNonNegativeIntegerEnv(
  "ORVANE_DESKTOP_BRIDGE_CONTRACT_VERSION",
  buildSettings.bridgeContractVersion,
  DEFAULT_DESKTOP_BRIDGE_CONTRACT_VERSION,
);

export const WEB_CONVEX_COMPATIBILITY_EPOCH = parseNonNegativeIntegerEnv(
  EPOCH_VARIABLE,
  process.env[EPOCH_VARIABLE],
  DEFAULT_WEB_CONVEX_COMPATIBILITY_EPOCH,
);
