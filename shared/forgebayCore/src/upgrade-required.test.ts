/*
 * Covers the ways in which an answer or an error can say that the client is too old: the bare
 * code, the code with a detail, and JSON. It also checks which message results from each.
 */
import { expect, test } from "vitest";
import { coerceUpgradeRequiredError, parseUpgradeRequiredResponseBody } from "./upgrade-required.ts";

const plain = "A newer fgb runtime is required.";
const minimum = "A newer fgb runtime is required (minimum version 2.1.0).";
const json = JSON.stringify;
const code = "client_upgrade_required";

// A JSON object after the colon may bring its own `error`, which replaces the code: with "other"
// it isn't taken as an answer, and its raw text becomes the detail. A blank message counts as
// none, so the minimum version is worded instead.
test.each([
  ["", null],
  [json({ error: "forbidden" }), null],
  [json(code), null],
  [`Sorry: ${code}`, null],
  [` ${code} `, plain],
  [`${code}:`, plain],
  [`${code}: Please update.`, "Please update."],
  [`${code}: {oops`, "{oops"],
  [`${code}:${json({ error: "other" })}`, json({ error: "other" })],
  [`${code}:${json({ minVersion: "2.1.0" })}`, minimum],
  [json({ error: ` ${code} `, minVersion: "2.1.0", message: " " }), minimum],
  [json({ error: code, message: "Update now.", detail: "Other" }), "Update now."],
])("a response body of %s means %j", (body, message) => {
  const error = parseUpgradeRequiredResponseBody(body, { source: "control_plane", statusCode: 426 });
  expect(error?.message ?? null).toBe(message);
  if (error) expect(error).toMatchObject({ name: "UpgradeRequiredError", source: "control_plane", statusCode: 426 });
});

test("turns the error of a failed backend call into an UpgradeRequiredError, and returns one as it is", () => {
  const error = coerceUpgradeRequiredError(new Error(code), { source: "control_plane" });
  expect(error).toMatchObject({ message: plain, source: "control_plane", statusCode: null });
  expect(coerceUpgradeRequiredError(error)).toBe(error);
  // A source named in the answer wins over the one from the context.
  expect(coerceUpgradeRequiredError({ error: code, source: "backend" })?.source).toBe("backend");
  expect(coerceUpgradeRequiredError(undefined)).toBeNull();
});
