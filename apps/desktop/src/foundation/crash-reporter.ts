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
