/*
 * Turns one environment variable into Chromium's remote-debugging switches. The resolver only
 * reads and checks the setting, so it can run without an app; the other function passes its result
 * to the command line and logs the endpoint. Null means that debugging stays off, while an invalid
 * port in an unpackaged run throws before any switch is set.
 */
import type { PlatformApp } from "../platform/app.ts";
import { LOG_TAG } from "./log-tag.ts";

export const DESKTOP_CDP_PORT_ENV = "DESKTOP_CDP_PORT";
export const DEFAULT_DESKTOP_CDP_HOST = "127.0.0.1";

export interface DesktopCdpConfig {
  host: string;
  port: number;
  cdpEndpoint: string;
  jsonVersionUrl: string;
}

/**
 * Opens the pages of an unpackaged run to browser-automation tools on this computer; call it before any window exists.
 */
export function applyDesktopCdpConfig({
  app,
  env = process.env,
}: {
  app: Pick<PlatformApp, "commandLine" | "isPackaged">;
  env?: NodeJS.ProcessEnv;
}): DesktopCdpConfig | null {
  const config = resolveDesktopCdpConfig({ env, isPackaged: app.isPackaged });
  if (!config) return null;
  app.commandLine.appendSwitch("remote-debugging-address", config.host);
  app.commandLine.appendSwitch("remote-debugging-port", String(config.port));
  const { cdpEndpoint, jsonVersionUrl } = config;
  console.info(LOG_TAG, `browser automation: cdp enabled endpoint=${cdpEndpoint} jsonVersionUrl=${jsonVersionUrl}`);
  return config;
}

export function resolveDesktopCdpConfig({
  env = process.env,
  isPackaged,
}: {
  env?: NodeJS.ProcessEnv;
  isPackaged: boolean;
}): DesktopCdpConfig | null {
  const value = env[DESKTOP_CDP_PORT_ENV]?.trim();
  if (isPackaged || !value) return null;
  // Signs, letters and fractions become 0, which the range check then rejects: "+80" gives 0 and
  // throws, "00080" gives 80.
  const port = /^\d+$/.test(value) ? Number(value) : 0;
  if (port < 1 || port > 65_535) {
    throw new Error(`Invalid ${DESKTOP_CDP_PORT_ENV}: expected an integer 1-65535, got "${value}"`);
  }
  const cdpEndpoint = `http://${DEFAULT_DESKTOP_CDP_HOST}:${port}`;
  return { host: DEFAULT_DESKTOP_CDP_HOST, port, cdpEndpoint, jsonVersionUrl: `${cdpEndpoint}/json/version` };
}
