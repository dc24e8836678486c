import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseProject, describeDatabase } from "../testing/create-database-project.ts";
import { createDatabasePayloads } from "./create-database-payloads.ts";
import { locateDatabases } from "./locate-databases.ts";
import { preflightDatabaseDumpCandidates } from "./preflight-database-dump-candidates.ts";

/** Writes its arguments to the result file. Fails for the database "broken", and writes nothing for "elsewhere". */
const MYSQLDUMP = `for last; do :; done
[ "$last" != broken ] || exit 1
while [ "$1" != --result-file ]; do shift; done
[ "$last" = elsewhere ] || echo "$@ $MYSQL_PWD" > "$2"`;

function createStaging() {
  const { addTool, place, root: stagingRoot } = createDatabaseProject();
  addTool("mysqldump", MYSQLDUMP);
  return {
    addTool,
    folder: join(stagingRoot, "database"),
    stage: (databaseCopies: DatabaseCandidate[], includeDatabaseDumps = true) =>
      createDatabasePayloads({
        ...place,
        databaseDumpToolResolver: null,
        includeDatabaseDumps,
        plan: { databaseCopies },
        stagingRoot,
      }),
  };
}

const mysql = { engine: "mysql", found: { database: "shop" } };
const manual = describeDatabase({ id: "manual", canAutomate: false, skipReason: "In the cloud" });

test("a manifest says which databases a machine gets, and which not", async () => {
  const { folder, stage } = createStaging();
  const ids = ["Main DB", "Main/DB", "ü", "x".repeat(100)];
  const payloads = await stage([manual, ...ids.map((id) => describeDatabase({ ...mysql, id }))]);
  const names = ["Main-DB.sql", "Main-DB-2.sql", "item.sql", `${"x".repeat(80)}.sql`];
  expect(readdirSync(join(folder, "dumps")).sort()).toEqual([...names].sort());

  const manifest = JSON.parse(readFileSync(payloads.manifestPath!, "utf8"));
  const { id, engine, displayLabel, canAutomate } = manual;
  expect(manifest).toMatchObject({
    entries: names.map((name, index) => ({ dumpPath: `dumps/${name}`, candidate: { id: ids[index] } })),
    candidates: [{ status: "skipped", skipReason: "In the cloud" }, ...ids.map(() => ({ status: "prepared" }))],
  });
  expect(manifest.candidates[0]).toEqual({
    ...{ id, engine, displayLabel, canAutomate },
    ...{ status: "skipped", skipReason: "In the cloud" },
  });
  const { totalFileCount, totalSizeBytes } = payloads.inventoryAccumulator.toInventoryCategory();
  expect([totalFileCount, totalSizeBytes]).toEqual([5, payloads.sizeBytes]);
});

test.each<[string, DatabaseCandidate[], boolean]>([
  ["no database can be dumped", [manual], true],
  ["databases are left out", [describeDatabase(mysql)], false],
])("writes nothing if %s", async (_name, databaseCopies, includeDatabaseDumps) => {
  const { folder, stage } = createStaging();
  expect(await stage(databaseCopies, includeDatabaseDumps)).toMatchObject({ manifestPath: null, sizeBytes: 0 });
  expect(existsSync(folder)).toBe(false);
});

const shown = { host: "localhost", port: 5432, database: "shop" };

test.each<[string, Partial<typeof shown>, { file: string; shell?: string }, refusal: RegExp | null]>([
  [
    "a variable of the person's shell goes before the project's",
    shown,
    { file: "localhost/shop", shell: "prod.example/orders" },
    /^Your own settings lead to another database than the review shows: orders on prod\.example\. Change them, or leave/,
  ],
  ["another server", shown, { file: "prod.example/shop" }, /shop on prod\.example/],
  ["another server, where the review names none", { database: "shop" }, { file: "prod.example/shop" }, /on prod/],
  ["another database on this computer", shown, { file: "/orders" }, /orders on this computer/],
  ["a password that isn't encoded", shown, { file: "mira:/secret@localhost/shop" }, /shows\. Change them/],
  ["allowed if only the port and the name of this computer differ", shown, { file: "127.0.0.1:5433/shop" }, null],
])("copies no other database than the review showed: %s", async (_name, found, { file, shell }, refusal) => {
  const { addTool, place, root: stagingRoot, write } = createDatabaseProject();
  addTool("pg_dump", 'echo dump > "$3"');
  const candidates = [describeDatabase({ refs: ["url env_var URL", "env_file env_file .env"], found })];
  write({ "shop/.env": "URL=postgres:///shop" });
  const reviewedDatabases = await locateDatabases({ ...place, candidates });

  write({ "shop/.env": `URL=postgres://${file}` });
  const databases = {
    ...place,
    databaseDumpToolResolver: null,
    databaseEnv: { ...place.databaseEnv, ...(shell && { URL: `postgres://${shell}` }) },
    reviewedDatabases,
  };
  expect(await preflightDatabaseDumpCandidates({ ...databases, candidates })).toMatchObject({ ok: !refusal });
  const plan = { databaseCopies: candidates };
  const copying = createDatabasePayloads({ ...databases, includeDatabaseDumps: true, plan, stagingRoot });
  if (!refusal) return expect(await copying).toMatchObject({ preparedDumpCount: 1 });
  await expect(copying).rejects.toMatchObject({
    desktopDatabaseDumpFailures: [{ userMessage: expect.stringMatching(refusal) }],
  });
});

const broken = describeDatabase({ ...mysql, id: "broken", found: { database: "broken" } });
const elsewhere = describeDatabase({ ...mysql, id: "elsewhere", found: { database: "elsewhere" } });
const toolless = describeDatabase({ id: "toolless", found: { database: "shop" } });
const unclear = describeDatabase({ id: "unclear", displayLabel: "", target: { mode: "unknown", ref: null } });

test.each<[string, DatabaseCandidate[], object]>([
  [
    "a failure without an error code",
    [unclear],
    {
      message:
        "Database dump creation failed for an approved database: unclear: Missing remote restore target information.",
    },
  ],
  [
    "two failures of the same tool",
    [broken, elsewhere],
    { desktopInitErrorReason: "mysqldump", userMessage: expect.stringMatching(/^Confirm the local MySQL/) },
  ],
  [
    "a missing tool among others",
    [broken, toolless, unclear],
    {
      desktopInitErrorCode: "desktop_database_dump_tool_missing",
      desktopInitErrorReason: "pg_dump",
      userMessage: expect.stringMatching(/^Update or reinstall Orvane/),
    },
  ],
])("reports all failures together: %s", async (_name, failing, error) => {
  const { folder, stage } = createStaging();
  await expect(stage([...failing, describeDatabase(mysql)])).rejects.toMatchObject({
    ...error,
    desktopDatabaseDumpFailures: failing.map(({ id }) => ({ candidateId: id })),
  });
  expect(readdirSync(folder)).toEqual(["dumps"]);
  expect(readFileSync(join(folder, "dumps/main.sql"), "utf8")).toContain("-- shop");
});
