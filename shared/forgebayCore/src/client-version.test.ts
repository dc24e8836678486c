/*
 * Checks which version ends up in the request header, using a real folder tree. The outer manifest
 * has version 1.0.0 and the inner one varies. The search starts in the inner folder, so a result
 * of "1.0.0" means that it went on to the outer one.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, beforeEach, expect, test } from "vitest";
import { addForgebayClientVersionHeader } from "./client-version.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "orvane-version-"));
  mkdirSync(join(root, "inner"));
});
afterEach(() => rmSync(root, { recursive: true }));

// The null rows show where the search stops: a release date alone, or the version "unknown", is
// enough to end it at the inner manifest.
test.each([
  ["a version in the nearest manifest", { version: " 2.0.1 " }, "2.0.1"],
  ["a manifest without a version", {}, "1.0.0"],
  ["a damaged manifest", "{", "1.0.0"],
  ["an invalid release date", { forgebayReleasedAt: "soon" }, "1.0.0"],
  ["a release date alone", { forgebayReleasedAt: "2025-01-31" }, null],
  ["an unknown version", { version: "unknown" }, null],
])("finds the version that the client sends: %s", (_name, inner, version) => {
  writeFileSync(join(root, "package.json"), '{"version":"1.0.0"}');
  // Text is written as it is, which makes room for broken JSON.
  writeFileSync(join(root, "inner/package.json"), typeof inner === "string" ? inner : JSON.stringify(inner));
  const headers: Record<string, string> = {};
  expect(addForgebayClientVersionHeader(headers, pathToFileURL(join(root, "inner/main.cjs")).href)).toBe(version);
  expect(headers).toEqual(version ? { "x-forgebay-client-version": version } : {});
});
