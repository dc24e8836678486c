import { quoteAnswer } from "./quote-answer.ts";
import { readRecord, readText } from "./read-value.ts";

const CODE = "client_upgrade_required";

interface UpgradeDetails {
  minVersion?: string | null;
  detail?: string | null;
  source?: string | null;
  statusCode?: number | null;
}

/** An answer's HTTP status, and its source in case the answer names none. */
export type UpgradeContext = Pick<UpgradeDetails, "source" | "statusCode">;

/** The service refuses this client as too old. */
export class UpgradeRequiredError extends Error {
  override readonly name = "UpgradeRequiredError";
  readonly minVersion: string | null;
  readonly detail: string | null;
  readonly source: string | null;
  readonly statusCode: number | null;

  constructor({ minVersion = null, detail = null, source = null, statusCode = null }: UpgradeDetails = {}) {
    const minimum = minVersion ? ` (minimum version ${minVersion})` : "";
    super(quoteAnswer(detail || `A newer fgb runtime is required${minimum}.`));
    this.minVersion = minVersion;
    this.detail = detail;
    this.source = source;
    this.statusCode = statusCode;
  }
}

/** The error if the body of a failed response says that this client is too old, else null. */
export function parseUpgradeRequiredResponseBody(
  body: string,
  context: UpgradeContext = {},
): UpgradeRequiredError | null {
  const text = body.trim();
  const json = parseJson(text);
  return json === undefined ? fromText(text, context) : fromObject(json, context);
}

/** The error if the failure of a backend call says that this client is too old, else null. */
export function coerceUpgradeRequiredError(value: unknown, context: UpgradeContext = {}): UpgradeRequiredError | null {
  if (value instanceof UpgradeRequiredError) return value;
  if (value instanceof Error) return fromText(value.message, context);
  return typeof value === "string" ? fromText(value, context) : fromObject(value, context);
}

function fromObject(value: unknown, { source, statusCode }: UpgradeContext): UpgradeRequiredError | null {
  const answer = readRecord(value);
  if (readText(answer.error) !== CODE) return null;
  return new UpgradeRequiredError({
    minVersion: readText(answer.minVersion) || null,
    detail: readText(answer.message) || readText(answer.detail) || null,
    source: readText(answer.source) || source,
    statusCode,
  });
}

/** Accepts the code alone, or the code, a colon and a detail, which may be a whole answer as JSON. */
function fromText(value: string, context: UpgradeContext): UpgradeRequiredError | null {
  const text = value.trim();
  if (text === CODE) return new UpgradeRequiredError(context);
  if (!text.startsWith(`${CODE}:`)) return null;
  const detail = text.slice(CODE.length + 1).trim();
  const answer = detail.startsWith("{") ? parseJson(detail) : undefined;
  const error = answer ? fromObject({ error: CODE, ...answer }, context) : null;
  return error ?? new UpgradeRequiredError({ ...context, detail: detail || null });
}

function parseJson(text: string): object | null | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
