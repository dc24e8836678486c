import { expect, test } from "vitest";
import { redactUrls } from "./redact-urls.ts";

test("a text that a page chose does not hold the client up", () => {
  // Looking for a scheme from every letter on would take longer than a test may.
  const text = "a-".repeat(100_000);
  expect(redactUrls({ url: `data:${text}://me:secret@a.example` })).toEqual({ url: `data:${text}://a.example` });
});
