import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { restoreDatabases } from "../../../../tools/service/src/practice-machine/restore-databases.ts";
import { type PostgresServer, startPostgres } from "../../../../tools/service/src/practice-machine/start-postgres.ts";
import { createDatabaseProject, describeDatabase } from "../testing/create-database-project.ts";
import { createDatabasePayloads } from "./create-database-payloads.ts";
import { buildDatabasePreflightArgs, preflightDatabaseDumpCandidates } from "./preflight-database-dump-candidates.ts";
import { resolveDatabaseDumpCommand } from "./resolve-database-dump-command.ts";
import { runDatabaseDumpCommand } from "./run-database-dump-command.ts";

let server: PostgresServer;
beforeAll(async () => {
  server = await startPostgres();
  await server.query("postgres", "create role mira superuser login password 'p@ss:w/rd ü'");
  for (const name of ["shop", "Stock = 2"]) await server.query("postgres", `create database "${name}"`);
  await server.query(
    "shop",
    `create schema sales;
    create table sales.orders (id serial primary key, note text, photo bytea);
    insert into sales.orders (note, photo)
      select 'Grüße '' ' || n || E'\\n', decode(repeat(md5(n::text), 100), 'hex') from generate_series(1, 2000) n;
    create view sales.latest as select max(id) from sales.orders;`,
  );
  await server.query("Stock = 2", "create table items as select 7 as count");
});
afterAll(() => server?.[Symbol.asyncDispose]());

function createShop() {
  const project = createDatabaseProject();
  const { PGPORT: port } = server.env;
  const url = `postgresql+asyncpg://mira:${encodeURIComponent("p@ss:w/rd ü")}@127.0.0.1:${port}`;
  project.write({ "shop/.env": `SHOP_URL="${url}/shop"\nLOST_URL=${url}/lost\nMIRA_PASSWORD='p@ss:w/rd ü'` });
  const databaseEnv = { ...project.place.databaseEnv, PATH: process.env.PATH };
  const found = { host: "127.0.0.1", port: Number(port), username: "mira" };
  return { ...project, found, place: { ...project.place, databaseEnv, databaseDumpToolResolver: null } };
}

test("a machine gets the databases as they are here", async () => {
  const { found, place, root: stagingRoot } = createShop();
  const shop = describeDatabase({ id: "shop/eu", refs: ["url env_file .env:SHOP_URL"] });
  const stock = describeDatabase({
    id: "shop eu",
    refs: ["password env_var MIRA_PASSWORD", "env_file env_file .env"],
    found: { ...found, database: "Stock = 2" },
  });
  const databaseCopies = [shop, stock];
  const payloads = await createDatabasePayloads({
    ...place,
    includeDatabaseDumps: true,
    plan: { databaseCopies },
    stagingRoot,
  });
  const databaseDir = join(stagingRoot, "database");
  expect(payloads).toMatchObject({ manifestPath: join(databaseDir, "database-dumps.json"), preparedDumpCount: 2 });
  expect(readFileSync(payloads.manifestPath!, "utf8")).not.toContain("p@ss");
  const files = readdirSync(join(databaseDir, "dumps")).map((name) => statSync(join(databaseDir, "dumps", name)));
  expect(files.map(({ mode }) => mode & 0o777)).toEqual([0o600, 0o600]);

  const summary = `select md5(string_agg(o::text, ',' order by id)), (table sales.latest) from sales.orders o`;
  const before = await server.query("shop", summary);
  for (const name of ["shop", "Stock = 2"]) {
    await server.query("postgres", `alter database "${name}" rename to "${name} before"`);
  }
  const { keptDumps } = await restoreDatabases({ databaseDir, homeDir: stagingRoot, startServer: async () => server });
  expect(keptDumps).toEqual([]);
  expect(await server.query("shop", summary)).toBe(before);
  expect(await server.query("Stock = 2", "select count from items")).toBe("7");
});

test("a connection check copies neither tables nor data", async () => {
  const { place, root } = createShop();
  const candidate = describeDatabase({ refs: ["url env_file .env:SHOP_URL"] });
  const outputPath = join(root, "out");
  const command = await resolveDatabaseDumpCommand({ ...place, candidate, outputPath });
  const args = buildDatabasePreflightArgs({ command, validationMode: "connection" });
  await runDatabaseDumpCommand("pg_dump", args, { ...place, cwd: root, env: command.env });
  expect(readFileSync(outputPath, "latin1")).not.toContain("orders");
});

test("people learn before the approval what keeps a database from being copied", async () => {
  const { found, place } = createShop();
  const shop = { ...found, database: "postgres" };
  const password = "password env_file .env:MIRA_PASSWORD";
  const result = await preflightDatabaseDumpCandidates({
    ...place,
    candidates: [
      describeDatabase({ id: "works", refs: [password], found: shop }),
      describeDatabase({ id: "no password", found: shop }),
      describeDatabase({ id: "wrong password", refs: ["password env_file .env:SHOP_URL"], found: shop }),
      describeDatabase({ id: "manual", canAutomate: false }),
      describeDatabase({ id: "no server", refs: [password], found: { ...shop, port: 1 } }),
      describeDatabase({ id: "no database", refs: ["url env_file .env:LOST_URL"] }),
    ],
  });
  expect(result.failures.map(({ candidateId, failureKind }) => [candidateId, failureKind])).toEqual([
    ["no password", "password_missing"],
    ["wrong password", "authentication_failed"],
    ["no server", "connection_refused"],
    ["no database", "database_missing"],
  ]);
  expect(JSON.stringify(result)).not.toContain("p@ss");
});
