/*
 * Sets a zoom through one object and reads it through a second one that shares only the stored
 * factors, at another port of the same host.
 */
import { expect, test } from "vitest";
import { createZoom } from "./zoom.ts";

test("a host's zoom is kept for the next start, at any port", () => {
  let kept: Record<string, number> = {};
  const file = {
    read: () => kept,
    write(factors: typeof kept) {
      kept = factors;
    },
  };
  createZoom(file).set("http://localhost:4710/desktop", 1.2);
  expect(createZoom(file).of("http://localhost:4711/")).toBe(1.2);
});
