import { readText } from "@orvane/forgebay-core/read-value";

export const INVALID_REFRESH_TOKEN_ERROR_CODE = "invalid_refresh_token";

interface ReplyContext {
  /** Where the reply came from. */
  source?: string | null;
  statusCode?: number | null;
}

/** The refresh token is revoked, expired, rotated away or forgotten: it will never work again. */
export class InvalidRefreshTokenError extends Error {
  override readonly name = "InvalidRefreshTokenError";
  readonly source: string | null;
  readonly statusCode: number | null;

  constructor(message: string, { source = null, statusCode = null }: ReplyContext) {
    super(message || "The stored Orvane login is no longer valid.");
    this.source = source;
    this.statusCode = statusCode;
  }
}

/** The error for a refresh response that reports an invalid token; null for every other response. */
export function parseInvalidRefreshTokenResponseBody(
  body: string,
  context: ReplyContext = {},
): InvalidRefreshTokenError | null {
  let reply: { error?: unknown; message?: unknown } | null;
  try {
    reply = JSON.parse(body);
  } catch {
    return null;
  }
  return readText(reply?.error) === INVALID_REFRESH_TOKEN_ERROR_CODE
    ? new InvalidRefreshTokenError(readText(reply?.message), context)
    : null;
}

export function isInvalidRefreshTokenError(error: unknown): boolean {
  return error instanceof Error && error.name === "InvalidRefreshTokenError";
}
