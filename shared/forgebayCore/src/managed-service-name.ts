/**
 * Accepts only non-empty text of ASCII letters, digits, dots, underscores and hyphens.
 */
export const MANAGED_SERVICE_NAME_PATTERN = /^[A-Za-z0-9._-]+$/;

export function isManagedServiceName(value: unknown): value is string {
  return typeof value === "string" && MANAGED_SERVICE_NAME_PATTERN.test(value);
}
