import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { resolveDesktopInitCodexAssetPaths } from "@orvane/forgebay-core/init-contract/scan-assets";
import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import { afterAll, expect, test } from "vitest";
import { readScanOutput } from "./scan-output.ts";

interface Schema {
  type: string | [string, "null"];
  enum?: unknown[];
  items?: Schema;
  properties?: Record<string, Schema>;
  required?: string[];
  additionalProperties?: boolean;
}

const folder = mkdtempSync(join(tmpdir(), "scan-assets-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const assets = resolveDesktopInitCodexAssetPaths({
  assetRoot: fileURLToPath(new URL("../../../forgebayCore/assets/desktop-init-codex", import.meta.url)),
});

test.for(DESKTOP_INIT_SCAN_CATEGORIES)(
  "whatever the schema of %s lets an agent answer can be read",
  async (category) => {
    const schema: Schema = JSON.parse(readFileSync(assets[category].schemaPath, "utf8"));
    for (const withNulls of [false, true]) {
      const answer = buildAnswer(schema, withNulls);
      const path = join(folder, `${category}.json`);
      writeFileSync(path, JSON.stringify(answer));
      expect(await readScanOutput(category, path)).toEqual(answer);
    }
  },
);

test("the commands that agents are told for files with secrets print none", () => {
  const env = `
DATABASE_URL="postgres://app:SECRET@localhost:5432/shop?password=SECRET"
export ODD_URL='mysql+pymysql://root:SEC/RET@SECRET@127.0.0.1/app'
DATABASE=postgres://:SECRET@db/app
DB_HOST=db
DB_PASSWORD=SECRET
API_PORT=4000 # SECRET
KEY="-----BEGIN PRIVATE KEY-----
SECRETabc=="
//registry.example/:_authToken=SECRET
npmAuthToken: SECRET==
password=SECRET
`;
  writeFileSync(join(folder, ".env"), env);
  writeFileSync(join(folder, ".my.cnf"), "[client]\nuser=app\npassword=SECRET\n");
  writeFileSync(join(folder, ".pgpass"), "localhost:5432:shop:app:SECRET\n# SECRET\n");
  const prompts = Object.values(assets).map(({ promptPath }) => readFileSync(promptPath, "utf8"));
  const commands = [...prompts.join("\n").matchAll(/`((?:LC_ALL=C )?(?:cut|grep|sed) [^`]+)`/g)].map(
    ([, command]) => command!,
  );
  const outputs = commands.map((command) => {
    const options = { cwd: folder, encoding: "utf8", env: { ...process.env, HOME: folder } } as const;
    return spawnSync("sh", ["-c", command.replace("FILE", ".env")], options).stdout;
  });
  expect(outputs).not.toContain("");
  expect(outputs.join()).toContain('DATABASE_URL="postgres://app***@localhost:5432/shop\n');
  expect(outputs.join()).not.toMatch(/SEC|RET/);
});

/** Fails where the schema isn't strict, which the model's service refuses. */
function buildAnswer(schema: Schema, withNulls: boolean): unknown {
  const { additionalProperties, enum: choices, items, properties, required, type, ...rest } = schema;
  expect(["pattern"]).toEqual(expect.arrayContaining(Object.keys(rest)));
  if (choices) return choices[0];
  if (Array.isArray(type) && withNulls) return null;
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
