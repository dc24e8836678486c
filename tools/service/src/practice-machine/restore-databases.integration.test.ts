/*
 * Dumps small databases from a real PostgreSQL server, changes bytes in some of the dumps, and has
 * restoreDatabases restore them all on that same server. The second run reads the same folder
 * again, but its server fails to start, so no database is restored.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describeDatabase } from "@orvane/init-prep/testing/create-database-project";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { restoreDatabases } from "./restore-databases.ts";
import { startPostgres } from "./start-postgres.ts";

test("a machine restores what it can of the databases, and keeps the dumps of the others with the reason", async () => {
  await using server = await startPostgres();
  const dump = async (name: string, setup: string) => {
    await server.query("postgres", `create database "${name}"`);
    await server.query(name, setup);
    // With latin1, each byte becomes one character and back again, so the binary dump survives the
    // replacements and the writing below.
    const content = execFileSync("pg_dump", ["--format=custom"], {
      env: { ...process.env, ...server.env, PGDATABASE: name },
      encoding: "latin1",
    });
    // The restore uses this server, too: `--create` would fail if the database were still there.
    await server.query("postgres", `drop database "${name}"`);
    return content;
  };
  const items = "create table items as select 7 as count";
  const shop = await dump("shop", items);
  const dumps: Record<string, string> = {
    "shop.dump": shop,
    "again.dump": shop,
    // Three dumps as if from other computers. Replaced text has to keep its length.
    "extension.dump": (await dump("maps", `create extension citext; create table t (n citext); ${items}`)).replaceAll(
      "citext",
      "vector",
    ),
    "locale.dump": (await dump("l='1'", items)).replaceAll("LOCALE = 'C'", "LOCALE = 'X'"),
    "newer.dump": shop.replace(/^PGDMP../s, "PGDMP\x01\x7f"),
    "stock.sql": "create table items;",
  };
  const { root, write } = createTestProject();
  const entries = Object.keys(dumps).map((dumpPath) => ({
    dumpPath,
    candidate: describeDatabase({ engine: dumpPath.endsWith(".sql") ? "mysql" : "postgres" }),
  }));
  write({ "home/.profile": "", "dumps/database-dumps.json": JSON.stringify({ candidates: [], entries }) });
  const place = { databaseDir: join(root, "dumps"), homeDir: join(root, "home") };
  for (const [name, content] of Object.entries(dumps)) writeFileSync(join(place.databaseDir, name), content, "latin1");

  const { databases, keptDumps } = await restoreDatabases({ ...place, startServer: async () => server });
  // The names come from within the dumps, not from their files. "maps" is here and among the kept
  // dumps: its table items was restored, but its extension wasn't. "l='1'" goes through createdb,
  // as its locale X doesn't exist.
  expect(databases.map(({ name }) => name)).toEqual(["shop", "maps", "l='1'"]);
  for (const { name } of databases) expect(await server.query(name, "table items")).toBe("7");
  // The two bytes put after "PGDMP" are the version: \x01 and \x7f give 1.127.
  expect(keptDumps).toEqual([
    { name: "again.dump", reason: "another database is called shop, too." },
    { name: "extension.dump", reason: 'extension "vector" is not available' },
    { name: "newer.dump", reason: "unsupported version (1.127) in file header" },
    { name: "stock.sql", reason: expect.stringContaining("no MySQL") },
  ]);
  expect(readFileSync(join(place.homeDir, "newer.dump"), "latin1")).toBe(dumps["newer.dump"]);

  // restoreDatabases keeps the rejected promise, so each PostgreSQL dump fails with this same
  // error.
  const startServer = () => Promise.reject(new Error("spawn initdb ENOENT"));
  const without = await restoreDatabases({ ...place, startServer });
  expect(without.databases).toEqual([]);
  expect(without.keptDumps[0]).toEqual({ name: "shop.dump", reason: "spawn initdb ENOENT" });
});
