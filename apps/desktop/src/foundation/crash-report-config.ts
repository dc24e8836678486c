import { buildSettings } from "@orvane/forgebay-core/build-settings";
import type { PlatformApp } from "../platform/app.ts";

export interface DesktopMainSentryConfig {
  /** True if reporting isn't disabled and there is an address to report to. */
  enabled: boolean;
  disabled: boolean;
  dsn: string | null;
  environment: string;
  release: string;
  /** Share of operations traced, from 0 to 1. */
  tracesSampleRate: number;
}

type CrashReportSettings = Pick<
  typeof buildSettings,
  "crashReportDsn" | "crashReportEnvironment" | "crashReportRelease" | "crashReportTracesSampleRate"
>;

export function resolveDesktopMainSentryConfig({
  app,
  env = process.env,
  settings = buildSettings,
}: {
  app: Pick<PlatformApp, "getVersion" | "isPackaged">;
  env?: NodeJS.ProcessEnv;
  settings?: CrashReportSettings;
}): DesktopMainSentryConfig {
  const read = (name: string) => env[`DESKTOP_SENTRY_${name}`]?.trim() ?? "";
  const disabled = ["1", "true", "yes"].includes(read("DISABLED").toLowerCase());
  const dsn = read("DSN") || settings.crashReportDsn || null;
  const version = app.getVersion()?.trim();
  return {
    enabled: !disabled && dsn !== null,
    disabled,
    dsn,
    environment:
      read("ENVIRONMENT") || settings.crashReportEnvironment || (app.isPackaged ? "production" : "development"),
    release:
      read("RELEASE") || settings.crashReportRelease || (version ? `orvane-desktop@${version}` : "orvane-desktop"),
    tracesSampleRate: parseRate(read("TRACES_SAMPLE_RATE")) ?? parseRate(settings.crashReportTracesSampleRate) ?? 0,
  };
}

function parseRate(text: string): number | null {
  const rate = text ? Number(text) : Number.NaN;
  return rate >= 0 && rate <= 1 ? rate : null;
}
