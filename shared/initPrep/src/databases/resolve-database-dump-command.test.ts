import { execFileSync } from "node:child_process";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createDatabaseProject, describeDatabase } from "../testing/create-database-project.ts";
import { buildDatabasePreflightArgs } from "./preflight-database-dump-candidates.ts";
import { resolveDatabaseDumpCommand } from "./resolve-database-dump-command.ts";

const ENV_FILE = `
# DB_NAME=comment
export DB_NAME='app db'
DB_HOST="db.local'
DB_HOST= db.local \r
DB_PORT= " 5433 "
DB_PASSWORD=a#b "c"
__proto__=it's \\
1DB=digit
URL=postgres://env-file/app
NOTED = "postgres://env-file/shop" # local
NOTED_PASSWORD='a #b' # "new"
NOTED_NAME=shop # local
`;

/** Replaces the person's password file, which may hold a password for any server. */
const NO_PASSWORD_FILE = { PGPASSFILE: "/dev/null/none" };

const MYSQL_SETTINGS = { "home/.my.cnf": "[client]\npassword=secret" };
const NO_LOGIN_FILE = { MYSQL_TEST_LOGIN_FILE: "/dev/null" };

/** Overrides the person's `PGSERVICE`, which may name another database. */
const OVER_SERVICE = "--dbname=dbname='it\\'s \\\\' port='5432'";

type Description = Parameters<typeof describeDatabase>[0];

/** Returns the tool's command line and the environment variables that describe the connection. */
async function resolve(description: Description, databaseEnv: NodeJS.ProcessEnv = {}, files = {}) {
  const { place, write } = createDatabaseProject();
  write({ "shop/.env": ENV_FILE, "home/x/.env": "URL=postgres://home/app", ".env": ENV_FILE, ...files });
  execFileSync("mkfifo", [join(place.repoRoot, "pipe")]);
  symlinkSync("../home/x/.env", join(place.repoRoot, "link"));
  const { args, command, env } = await resolveDatabaseDumpCommand({
    ...place,
    databaseEnv: { ...databaseEnv, LC_ALL: "de_DE.UTF-8" },
    candidate: describeDatabase(description),
    outputPath: "/out",
  });
  const connection = Object.entries(env).filter(([name]) => /^(PG|MYSQL|LC)/.test(name));
  return { command: [command, ...args], env: Object.fromEntries(connection) };
}

test.each<[string, Description, NodeJS.ProcessEnv, NodeJS.ProcessEnv]>([
  [
    "values from the env file, and what the scan found for the rest",
    {
      refs: [
        ...["database env_var DB_NAME", "host env_file .env:DB_HOST", "port env_var DB_PORT"],
        ...["password env_var DB_PASSWORD", "username env_var constructor", "env_file env_file .env"],
      ],
      found: { host: "found", username: "found", port: 1, sslMode: "prefer" },
    },
    { DB_NAME: "", PGHOSTADDR: "10.0.0.1", PGSERVICE: "production", PGAPPNAME: "shop" },
    {
      ...{ PGHOST: "db.local", PGPORT: "5433", PGDATABASE: "app db", PGUSER: "found", PGPASSWORD: 'a#b "c"' },
      ...{ PGSSLMODE: "prefer", PGAPPNAME: "shop", ...NO_PASSWORD_FILE },
    },
  ],
  [
    "a value from a variable named __proto__, and the user's own PGSERVICE",
    { refs: ["database env_file .env:__proto__"], found: { port: 5432.9 } },
    { PGSERVICE: "own" },
    { PGDATABASE: "it's \\", PGPORT: "5432", PGSERVICE: "own" },
  ],
  [
    "a URL alone, decoded once",
    { refs: ["url env_var URL"], found: { username: "found", sslMode: "prefer" } },
    { URL: "PostgreSQL+asyncpg://:p%2540@db.local:5433/app%20db?host=other" },
    { PGHOST: "db.local", PGPORT: "5433", PGDATABASE: "app db", PGPASSWORD: "p%40" },
  ],
  ["an IPv6 host", { refs: ["url env_var URL"] }, { URL: "postgres://[::1]/a" }, { PGHOST: "::1", PGDATABASE: "a" }],
  [
    "a socket's folder",
    { refs: ["url env_var URL"] },
    { URL: "postgres://%2Fvar%2Frun/a?sslmode=disable" },
    { PGHOST: "/var/run", PGDATABASE: "a", PGSSLMODE: "disable" },
  ],
  [
    "a URL from a file in the home folder",
    { refs: ["url env_file ~/x/.env:URL"] },
    {},
    { PGHOST: "home", PGDATABASE: "app" },
  ],
  [
    "the value of the first reference that can be used",
    { refs: ["url env_file ../.env:URL", "url other OTHER", "url env_var URL", "env_file env_file .env"] },
    { OTHER: "postgres://other/app", URL: "" },
    { PGHOST: "env-file", PGDATABASE: "app", ...NO_PASSWORD_FILE },
  ],
  [
    "nothing of the person's own for a server that only the project names",
    {
      refs: ["host env_file .env:DB_HOST", "username env_file link:URL", "password env_var TOKEN"],
      found: { database: "app" },
    },
    { TOKEN: "secret", PGPASSWORD: "secret" },
    { PGHOST: "db.local", PGDATABASE: "app", ...NO_PASSWORD_FILE },
  ],
  [
    "nothing of the person's own if one of several hosts isn't this computer",
    { refs: ["password env_var TOKEN"], found: { database: "app", host: "/tmp,db.example,x.localhost" } },
    { TOKEN: "secret", PGPASSWORD: "secret" },
    { PGHOST: "/tmp,db.example,x.localhost", PGDATABASE: "app", ...NO_PASSWORD_FILE },
  ],
  [
    "nothing of the person's own for a server in the project's URL",
    { refs: ["url env_file .env:URL"] },
    { PGPASSWORD: "secret" },
    { PGHOST: "env-file", PGDATABASE: "app", ...NO_PASSWORD_FILE },
  ],
  [
    "a URL without the comment that follows it",
    { refs: ["url env_file .env:NOTED"] },
    {},
    { PGHOST: "env-file", PGDATABASE: "shop", ...NO_PASSWORD_FILE },
  ],
  [
    "a hash sign in quotes, which begins no comment",
    { refs: ["database env_file .env:NOTED_NAME", "password env_file .env:NOTED_PASSWORD"] },
    {},
    { PGDATABASE: "shop", PGPASSWORD: "a #b" },
  ],
  [
    "the person's password for their own server",
    { refs: ["host env_var HOST", "password env_var TOKEN"], found: { database: "app", host: "db.local" } },
    { HOST: "db.local", TOKEN: "secret" },
    { PGHOST: "db.local", PGDATABASE: "app", PGPASSWORD: "secret" },
  ],
  [
    "the person's password for a server on this computer",
    { refs: ["password env_var TOKEN"], found: { database: "app", host: "127.0.0.1" } },
    { TOKEN: "secret" },
    { PGHOST: "127.0.0.1", PGDATABASE: "app", PGPASSWORD: "secret" },
  ],
])("pg_dump gets %s", async (_name, description, databaseEnv, env) => {
  expect(await resolve(description, databaseEnv)).toEqual({
    command: [...["pg_dump", "--format=custom", "--file", "/out"], ...(env.PGSERVICE ? [OVER_SERVICE] : [])],
    env: { ...env, LC_ALL: "C" },
  });
});

test("mysqldump can't mistake names for options, and gets the password outside its arguments", async () => {
  const { command, env } = await resolve({
    engine: "mysql",
    refs: ["password env_file .env:DB_PASSWORD"],
    found: { host: "127.0.0.1", username: "--execute", database: "--all-databases", port: 3306 },
  });
  expect(env).toEqual({ LC_ALL: "C", MYSQL_PWD: 'a#b "c"' });
  const dump = "--single-transaction --routines --events --triggers --skip-comments --result-file /out";
  const connection = "--host=127.0.0.1 --port=3306 --user=--execute -- --all-databases";
  expect(command.join(" ")).toBe(`mysqldump ${dump} ${connection}`);

  const dumpCommand = { command: "mysqldump" as const, args: ["--no-defaults", ...command.slice(1)] };
  const ask = buildDatabasePreflightArgs({ command: dumpCommand, validationMode: "connection" });
  expect(ask.join(" ")).toBe(`--no-defaults --no-data --no-create-info --skip-lock-tables ${connection}`);
  // The tool accepts this option only in front of all others.
  const [first] = buildDatabasePreflightArgs({ command: dumpCommand, validationMode: "schema" });
  expect(first).toBe("--no-defaults");
});

test.each<[string, Description, string, NodeJS.ProcessEnv]>([
  [
    "ignores the person's own settings for a server that only the project names",
    { refs: ["host env_file .env:DB_HOST"], found: { database: "app" } },
    "--host=db.local -- app",
    NO_LOGIN_FILE,
  ],
  [
    "ignores the person's own settings if the URL has no password",
    { refs: ["url env_var URL"] },
    "--host=localhost --port=3307 --protocol=TCP --user=root --loose-ssl-mode=DISABLED -- app",
    NO_LOGIN_FILE,
  ],
  [
    "reads the person's own settings if nothing else has the password",
    { found: { database: "app", host: "/run/mysql.sock", port: 3306, sslMode: "REQUIRED" } },
    "--socket=/run/mysql.sock --ssl-mode=REQUIRED -- app",
    { MYSQL_PWD: "secret" },
  ],
])("mysqldump %s", async (_name, description, connection, login) => {
  const URL = "mysql://root@localhost:3307/app?ssl-mode=DISABLED";
  const { command, env } = await resolve(
    { ...description, engine: "mysql" },
    { MYSQL_PWD: "secret", URL },
    MYSQL_SETTINGS,
  );
  expect(env).toEqual({ LC_ALL: "C", ...login });
  expect(command.includes("--no-defaults")).toBe(login === NO_LOGIN_FILE);
  expect(command.join(" ")).toContain(`/out ${connection}`);
});

test.each<[string, Description, string?]>([
  ["Missing remote restore target information.", { target: { mode: "unknown", ref: null } }],
  ["Unsupported Postgres dump format.", { restoreHint: { commandFamily: "psql", expectedFormat: "sql" } }],
  ["Missing Postgres database name.", {}],
  ["Missing MySQL database name.", { engine: "mysql" }],
  ["Missing database URL value.", { refs: ["url env_var NONE"] }],
  ["Invalid postgres database URL.", { refs: ["url env_var URL"] }, "postgres://u:secret@host:port/a"],
  ["URI malformed", { refs: ["url env_var URL"] }, "postgres://u:secret%@host/a"],
  [
    "Expected a MySQL URL with an optional single driver suffix, got mysql+a+b:.",
    { engine: "mysql", refs: ["url env_var URL"] },
    "mysql+a+b://u:secret@host/a",
  ],
  ["no such file or directory", { refs: ["url env_var NONE", "env_file env_file gone", "env_file env_file .env"] }],
  ["The env file is no regular file", { refs: ["url env_file pipe:URL"] }],
])("says why a database can't be dumped: %s", async (message, description, URL) => {
  const error: unknown = await resolve(description, { URL }).catch((reason: unknown) => reason);
  expect(error).toMatchObject({ message: expect.stringContaining(message) });
  expect(JSON.stringify([error, String(error)])).not.toContain("secret");
});
