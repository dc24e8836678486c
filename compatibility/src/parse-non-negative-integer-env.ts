/** Reads the integer at the start of a variable's value; a missing or blank value gives the default. */
export function parseNonNegativeIntegerEnv(name: string, value: unknown, defaultValue: number): number {
  if (typeof value !== "string" || !value.trim()) return defaultValue;
  const number = Number.parseInt(value, 10);
  if (number >= 0) return Math.abs(number);
  throw new Error(`${name} must be set to a non-negative integer when provided.`);
}
