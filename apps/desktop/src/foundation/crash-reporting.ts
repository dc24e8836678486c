import type { PlatformApp } from "../platform/app.ts";
import { type DesktopMainSentryConfig, resolveDesktopMainSentryConfig } from "./crash-report-config.ts";
import type { CrashReporter } from "./crash-reporter.ts";

export interface DesktopMainSentryController extends CrashReporter {
  readonly enabled: boolean;
  readonly config: DesktopMainSentryConfig;
}

export async function initDesktopMainSentry({
  app,
  env = process.env,
}: {
  app: Pick<PlatformApp, "getVersion" | "isPackaged">;
  env?: NodeJS.ProcessEnv;
}): Promise<DesktopMainSentryController> {
  const config = resolveDesktopMainSentryConfig({ app, env });
  const { disabled, dsn, environment, release, tracesSampleRate } = config;
  if (disabled || !dsn) {
    const reason = disabled ? "explicitly_disabled" : "missing_dsn";
    console.info("[desktop-sentry] disabled", { reason, environment, release });
    return {
      enabled: false,
      config,
      captureException: () => null,
      flush: async () => true,
      syncViewer() {},
    };
  }
  // Loaded only when reports are on, since loading the reporting library slows down the start.
  const { startCrashReporter } = await import("./start-crash-reporter.ts");
  const { isPackaged } = app;
  const reporter = startCrashReporter({ ...config, dsn, isPackaged });
  console.info("[desktop-sentry] initialized", {
    environment,
    isPackaged,
    logsEnabled: true,
    release,
    tracesSampleRate,
  });
  return { enabled: true, config, ...reporter };
}
