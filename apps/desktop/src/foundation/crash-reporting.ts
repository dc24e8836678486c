import type { PlatformApp } from "../platform/app.ts";
import { type DesktopMainSentryConfig, resolveDesktopMainSentryConfig } from "./crash-report-config.ts";

/** What a caller adds to one report; its tags name where the error came from in "desktop_sentry_source". */
export interface CaptureContext {
  contexts?: Record<string, Record<string, unknown>>;
  extra?: Record<string, unknown>;
  fingerprint?: string[];
  tags?: Record<string, string>;
}

export interface CaptureOptions {
  attachments?: { filename: string; data: string | Uint8Array; contentType: string }[];
}

export interface CrashReportViewer {
  userId: string;
  email: string | null;
}

export interface CrashReporter {
  /** Reports an error and answers the report's id; null when reporting is off. */
  captureException(error: unknown, context?: CaptureContext, options?: CaptureOptions): string | null;
  /** Answers whether everything was sent in time. */
  flush(timeoutMs?: number): Promise<boolean>;
  /** Keeps the signed-in user on later reports. */
  syncViewer(viewer: CrashReportViewer | null): void;
}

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
  // Loaded only here: the client library would slow down every start without reporting.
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
