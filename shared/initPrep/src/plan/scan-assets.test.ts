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

test.for(DESKTOP_INIT_SCAN_CATEGORIES)("reads any answer that the schema of %s allows", async (category) => {
  const schema: Schema = JSON.parse(readFileSync(assets[category].schemaPath, "utf8"));
  for (const withNulls of [false, true]) {
    const answer = buildAnswer(schema, withNulls);
    const path = join(folder, `${category}.json`);
    writeFileSync(path, JSON.stringify(answer));
    expect(await readScanOutput(category, path)).toEqual(answer);
  }
});

test("the commands that agents are told to run on files with secrets print no secret", () => {
  const env = `
DATABASE_URL="postgres://app:SECRET@localhost:5432/shop?password=SECRET"
export ODD_URL='mysql+pymysql://root:SEC/RET@SECRET@127.0.0.1/app'
DATABASE=postgres://:SECRET@db/app
DB_HOST=db
DB_PASSWORD=é SECRET
DB_USER=app DB_PASSWORD=SECRET
API_PORT=4000 # SECRET
KEY="-----BEGIN PRIVATE KEY-----
SECRETabc=="
//registry.example/:_authToken=SECRET
npmAuthToken: SECRET==
password=SECRET
`;
  // Not in UTF-8: without `LC_ALL=C`, sed would print the rest of a line from its first invalid byte on.
  writeFileSync(join(folder, ".env"), env, "latin1");
  writeFileSync(join(folder, ".my.cnf"), "[client]\nuser=app\npassword=SECRET\n");
  writeFileSync(join(folder, ".pgpass"), "localhost:5432:shop:app:SECRET\n# SECRET\n");
  const outputs = runPromptCommands();
  expect(outputs).not.toContain("");
  expect(outputs.join()).toContain('DATABASE_URL="postgres://app***@localhost:5432/shop\n');
  expect(outputs.join()).not.toMatch(/SEC|RET/);
});

test.each([
  ["u:secret@h:5433/db?sslmode=require", "u***@h:5433/db"],
  ["u:secret?secret@h/db", "u***@h/db"],
  ["u:12?secret=secret@h/db", "u***@"],
  ["u:s/ecret@secret #secret@h/db", "u***@h/db"],
  [":secret@[::1]:5433/db", "***@[::1]:5433/db"],
  ["u:secret%40h/db", "u***"],
  ["u:12secret%40h/db", "u***"],
  ["h:5433/db?user=u&password=secret", "h***:5433/db"],
  ["h/db?user=u&password=12@secret", "h***@"],
  ["h1/db,postgres://u:secret@h2/db", "h1***@h2/db"],
  ["u:secret@h/db # not secret any more", "u***@h/db"],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: as env files have it
  ["${U}:secret@${H}/db", "${U}***@${H}/db"],
])("agents see where a database is, and no password: %s", (address, shown) => {
  writeFileSync(join(folder, ".env"), `export MAIN='postgres://${address}'\r\n`);
  const seen = runPromptCommands().join("");
  expect(seen).toContain(`MAIN='postgres://${shown}\n`);
  expect(seen).not.toContain("secret");
});

/** Runs the commands that the prompts name on the files here, and gives what they print. */
function runPromptCommands(): string[] {
  const prompts = Object.values(assets).map(({ promptPath }) => readFileSync(promptPath, "utf8"));
  const commands = [...prompts.join("\n").matchAll(/`((?:LC_ALL=C )?(?:cut|grep|sed) [^`]+)`/g)];
  const options = { cwd: folder, encoding: "utf8", env: { ...process.env, HOME: folder, LC_ALL: "C.UTF-8" } } as const;
  return commands.map(([, command = ""]) => spawnSync("sh", ["-c", command.replace("FILE", ".env")], options).stdout);
}

/** Makes an answer that fits the schema. Fails if the schema isn't strict, since the model's service refuses that. */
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
