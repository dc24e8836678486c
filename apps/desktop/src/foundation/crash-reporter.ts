/** What a caller adds to one report. The tag "desktop_sentry_source" names where the error came from. */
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
  /** Reports an error and returns the report's id; null when reporting is off. */
  captureException(error: unknown, context?: CaptureContext, options?: CaptureOptions): string | null;
  /** Returns whether everything was sent in time. */
  flush(timeoutMs?: number): Promise<boolean>;
  /** Adds the signed-in user to later reports. */
  syncViewer(viewer: CrashReportViewer | null): void;
}
