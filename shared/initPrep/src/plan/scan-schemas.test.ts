/*
 * Checks that the schemas given to the scanning agent and `readScanOutput` agree. For each
 * category it builds a sample answer from the schema, writes it to a temporary folder and expects
 * to read the same answer back. Building the answer also checks that the schema is strict.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { resolveDesktopInitCodexAssetPaths } from "@orvane/forgebay-core/init-contract/scan-assets";
import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import { afterAll, expect, test } from "vitest";
import { readScanOutput } from "./scan-output.ts";

/**
 * The part of JSON Schema that `buildAnswer` understands. A field that may be null has a pair as
 * its type, with "null" in second place.
 */
interface Schema {
  type: string | [string, "null"];
  enum?: unknown[];
  items?: Schema;
  properties?: Record<string, Schema>;
  required?: string[];
  additionalProperties?: boolean;
}

const folder = mkdtempSync(join(tmpdir(), "scan-schemas-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const assets = resolveDesktopInitCodexAssetPaths({
  assetRoot: fileURLToPath(new URL("../../../forgebayCore/assets/desktop-init-codex", import.meta.url)),
});

test.for(DESKTOP_INIT_SCAN_CATEGORIES)(
  "whatever the schema of %s lets an agent answer can be read",
  async (category) => {
    const schema: Schema = JSON.parse(readFileSync(assets[category].schemaPath, "utf8"));
    // Fields that may be null are filled in the first round and null in the second, so the reader
    // has to accept both.
    for (const withNulls of [false, true]) {
      const answer = buildAnswer(schema, withNulls);
      const path = join(folder, `${category}.json`);
      writeFileSync(path, JSON.stringify(answer));
      // Equality also catches a reader that drops or changes an entry without throwing.
      expect(await readScanOutput(category, path)).toEqual(answer);
    }
  },
);

/** Fails where the schema isn't strict, which the model's service refuses. */
function buildAnswer(schema: Schema, withNulls: boolean): unknown {
  const { additionalProperties, enum: choices, items, properties, required, type, ...rest } = schema;
  // The comparison runs backwards on purpose: each leftover keyword must be in the list of
  // permitted ones, so a schema with no leftovers passes too.
  expect(["pattern"]).toEqual(expect.arrayContaining(Object.keys(rest)));
  // Choices are handled before null, so a field with an enum gets its first choice in both rounds.
  if (choices) return choices[0];
  if (Array.isArray(type) && withNulls) return null;
  // Makes one case serve both forms: "string" and ["string", "null"] each give "string".
  switch ([type].flat()[0]) {
    case "object": {
      const fields = Object.entries(properties!);
      expect({ additionalProperties, required }).toEqual({
        additionalProperties: false,
        required: fields.map(([name]) => name),
      });
      return Object.fromEntries(fields.map(([name, field]) => [name, buildAnswer(field, withNulls)]));
    }
    case "array":
      return [buildAnswer(items!, withNulls)];
    case "boolean":
      return true;
    case "integer":
      return 1;
    case "string":
      return "text";
    default:
      throw new Error(`Unexpected type ${type}`);
  }
}
