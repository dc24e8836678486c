import * as Sentry from "@sentry/node";
import type { DesktopMainSentryConfig } from "./crash-report-config.ts";
import type { CrashReporter, CrashReportViewer } from "./crash-reporter.ts";
import { DESKTOP_MAIN_LOG_DEPTH, DESKTOP_MAIN_LOG_LEVELS } from "./main-log.ts";
import { redactUrls } from "./redact-urls.ts";

/** Starts crash reporting. The process's uncaught errors and console lines are reported, too. */
export function startCrashReporter(
  config: Pick<DesktopMainSentryConfig, "environment" | "release" | "tracesSampleRate"> & {
    dsn: string;
    isPackaged: boolean;
  },
): CrashReporter {
  // The library's default integrations also record requests, their bodies and local variables, and so tokens.
  Sentry.initWithoutDefaultIntegrations({
    dsn: config.dsn,
    environment: config.environment,
    release: config.release,
    tracesSampleRate: config.tracesSampleRate || undefined,
    tracePropagationTargets: [],
    enableRuntimeChannelInjection: false,
    includeServerName: false,
    normalizeDepth: DESKTOP_MAIN_LOG_DEPTH,
    dataCollection: {
      userInfo: true,
      cookies: false,
      httpBodies: [],
      httpHeaders: false,
      stackFrameVariables: false,
      urlQueryParams: false,
    },
    integrations: [
      Sentry.consoleIntegration(),
      Sentry.consoleLoggingIntegration({ levels: [...DESKTOP_MAIN_LOG_LEVELS] }),
      Sentry.contextLinesIntegration(),
      Sentry.functionToStringIntegration(),
      Sentry.linkedErrorsIntegration(),
      // Asking for the language and the time zone would take a tenth of the start.
      Sentry.nodeContextIntegration({ culture: false }),
      Sentry.onUncaughtExceptionIntegration(),
      Sentry.onUnhandledRejectionIntegration(),
    ],
    initialScope: {
      tags: { app_surface: "desktop", desktop_process: "main", is_packaged: String(config.isPackaged) },
    },
    beforeSend: (event) => redactUrls({ ...event, tags: { ...event.tags, ...buildUserTags(event.user) } }),
    beforeSendLog: redactUrls,
    beforeSendSpan: redactUrls,
  });
  let lastViewer: CrashReportViewer | null = null;

  return {
    captureException(error, context = {}, { attachments = [] } = {}) {
      const exception = error instanceof Error ? error : new Error(String(error));
      // The library skips errors that it has already seen, but here every call is a report of its own.
      Reflect.deleteProperty(exception, "__sentry_captured__");
      return Sentry.withScope((scope) => {
        for (const attachment of attachments) scope.addAttachment(attachment);
        return Sentry.captureException(exception, context);
      });
    },

    flush: (timeoutMs = 2_000) => Sentry.flush(timeoutMs),

    syncViewer(viewer) {
      if (!viewer?.userId) {
        setViewer(null);
        return;
      }
      const email = viewer.email?.trim() || null;
      // Keeps the email address: a later sync may know only the id.
      if (viewer.userId === lastViewer?.userId && lastViewer.email && !email) return;
      setViewer({ userId: viewer.userId, email });
    },
  };

  function setViewer(viewer: CrashReportViewer | null): void {
    lastViewer = viewer;
    Sentry.setTag("is_authenticated", String(viewer !== null));
    Sentry.setUser(viewer && { id: viewer.userId, ...(viewer.email && { email: viewer.email }) });
    Sentry.setContext("viewer", viewer && { userId: viewer.userId, hasEmail: viewer.email !== null });
  }
}

function buildUserTags(user: Sentry.User = {}): Record<string, string> {
  const { email, name, username } = user;
  const tags = { user_email: email, user_name: name ?? username };
  return Object.fromEntries(Object.entries(tags).flatMap(([tag, value]) => (value ? [[tag, String(value)]] : [])));
}
