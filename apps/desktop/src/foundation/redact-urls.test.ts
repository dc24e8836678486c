import { expect, test } from "vitest";
import { redactUrls } from "./redact-urls.ts";

test("redacting a long text doesn't block the client", () => {
  // A pattern that includes the scheme takes quadratic time, and would exceed the test's time limit.
  const text = "a-".repeat(100_000);
  expect(redactUrls({ url: `data:${text}://me:secret@a.example` })).toEqual({ url: `data:${text}://a.example` });
});
