import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createDatabaseProject } from "../testing/create-database-project.ts";
import { classifyDatabaseDumpFailure } from "./classify-database-dump-failure.ts";
import { createManagedPostgresDumpToolResolver } from "./create-managed-postgres-dump-tool-resolver.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";
import { runDatabaseDumpCommand } from "./run-database-dump-command.ts";

const TOO_OLD = `echo "pg_dump: error: aborting because of server version mismatch
pg_dump: detail: server version: 17.2 (Debian); pg_dump version: 15.1" >&2; exit 1`;

function createRunner() {
  const { addTool, place, root, write } = createDatabaseProject();
  const { databaseEnv, repoRoot } = place;
  const read = (path: string) => readFileSync(join(repoRoot, path), "utf8").trim();
  const databaseDumpToolResolver = createManagedPostgresDumpToolResolver({
    resourceRoot: join(root, "tools"),
    platform: "linux",
    arch: "x64",
  });
  return {
    addTool,
    read,
    /** Adds the client's own tools, by kind of Linux. Each script begins with what it does for `--version`. */
    addManagedTools(tools: Readonly<Record<string, string>>, release = '{"schemaVersion":1,"postgresVersion":"17.2"}') {
      write({ "tools/release.json": release });
      for (const [target, script] of Object.entries(tools)) {
        const folder = `tools/linux-x64-${target}`;
        write({ [`${folder}/lib/libpq.so.5`]: "", [`${folder}/bin/README.md`]: "" });
        addTool(`../${folder}/bin/pg_dump`, `[ "$1" = --version ] && ${script}`);
      }
    },
    run: (
      command: DatabaseDumpToolName,
      {
        args = ["--file", "out"],
        ...options
      }: { args?: string[]; cwd?: string; env?: NodeJS.ProcessEnv; signal?: AbortSignal; timeoutMs?: number } = {},
    ) =>
      runDatabaseDumpCommand(command, args, {
        databaseDumpToolResolver,
        cwd: repoRoot,
        ...options,
        env: { ...databaseEnv, LD_LIBRARY_PATH: "/own", ...options.env },
      }),
  };
}

test.each([
  ["in a session of its own", `[ "$(/bin/ps -o sid= -p $$)" -eq $$ ]`],
  ["while something else holds its output open", "/bin/sleep 600 &"],
])("a tool succeeds %s", async (_name, script) => {
  const { addTool, run } = createRunner();
  addTool("pg_dump", script);
  await run("pg_dump");
});

const failed = { desktopInitErrorCode: "desktop_database_dump_failed", desktopDatabaseFailureKind: "unknown" };

test.each<[string, string, object, Parameters<ReturnType<typeof createRunner>["run"]>[1]?]>([
  [
    "reports an error",
    "echo no password supplied >&2; exit 1",
    { ...failed, desktopDatabaseFailureKind: "password_missing" },
  ],
  ["writes without end", "while :; do echo 0123456789012345678901234567890123456789; done", failed],
  ["is ended from outside", "kill $$", { ...failed, desktopDatabaseFailureKind: "timeout" }],
  ["takes too long", "/bin/sleep 600", { ...failed, desktopDatabaseFailureKind: "timeout" }, { timeoutMs: 1 }],
  ["has no folder to work in", "", failed, { cwd: "/nowhere" }],
  ["can't get its password", "", failed, { env: { PGPASSWORD: "sec\0ret" } }],
])("a dump fails if the tool %s", async (_name, script, error, options) => {
  const { addTool, run } = createRunner();
  addTool("pg_dump", script);
  const reason: unknown = await run("pg_dump", options).catch((caught: unknown) => caught);
  expect(reason).toMatchObject(error);
  expect(String(reason)).toMatch(/^Error: pg_dump (failed|timed out) while creating a database dump\.$/);
});

test("a canceled tool ends with its child processes, even if they ignore SIGTERM", async () => {
  const { addTool, read, run } = createRunner();
  addTool("pg_dump", `trap "" TERM; /bin/sleep 600 & echo $$ $! > pids; wait`);
  const controller = new AbortController();
  const dump = run("pg_dump", { signal: controller.signal });
  const pids = await vi.waitFor(() => /^(\d+) (\d+)$/.exec(read("pids"))!.slice(1).map(Number));
  controller.abort(new Error("stopped"));
  await expect(dump).rejects.toThrow("stopped");
  for (const pid of pids) await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
});

test.each([
  ["is missing", null],
  ["is too old", TOO_OLD],
  [
    "is even older, and warns of something else first",
    `echo "WARNING: password file \\"/home/mira/.pgpass\\" has group or world access; permissions should be u=rw (0600) or less
pg_dump: error: server version: 17.2; pg_dump version: 14.13
pg_dump: error: aborting because of server version mismatch" >&2; exit 1`,
  ],
  [
    "is so old that it words the error differently",
    `echo "pg_dump: server version: 17.2; pg_dump version: 10.6" >&2; exit 1`,
  ],
])("uses the client's own pg_dump if the user's %s", async (_name, script) => {
  const { addManagedTools, addTool, read, run } = createRunner();
  if (script) addTool("pg_dump", script);
  addManagedTools({ "ubuntu24.04": "exit 1", "ubuntu22.04": 'exit 0; echo "$@ $LD_LIBRARY_PATH" > ran' });
  await run("pg_dump");
  expect(read("ran")).toMatch(/^--file out .*\/tools\/linux-x64-ubuntu22.04\/lib:\/own$/);
});

const none = {};
test.each<[string, Readonly<Record<string, string>>, string?]>([
  ["included with Orvane are damaged", none, "{"],
  ["have invalid release metadata", none, '{"schemaVersion":2,"postgresVersion":"17.2"}'],
  ["have invalid release metadata", none, '{"schemaVersion":1,"postgresVersion":"017.2"}'],
  ["are incomplete", { "ubuntu22.04": "exit 0" }],
  ["can't run on this computer", { "ubuntu24.04": "exit 1", el9: "exit 1" }],
  ["is newer than the pg_dump included", { "ubuntu24.04": `exit 0; ${TOO_OLD}` }],
])("says what is wrong with the client's own pg_dump: %s", async (message, tools, release) => {
  const { addManagedTools, run } = createRunner();
  addManagedTools(tools, release);
  await expect(run("pg_dump")).rejects.toMatchObject({ userMessage: expect.stringContaining(message) });
});

test("runs mariadb-dump if mysqldump is missing", async () => {
  const { addTool, read, run } = createRunner();
  addTool("mariadb-dump", 'echo "$@" > ran');
  await run("mysqldump");
  expect(read("ran")).toBe("--file out");
});

test("mysqldump also works for a user with few rights, and for a server in a container", async () => {
  const { addTool, read, run } = createRunner();
  addTool(
    "mariadb-dump",
    `case "$*" in
*--events*gtid*) echo "mysqldump: Couldn't execute 'show events': Access denied for user 'wp'@'%' to database 'wp' (1044)";;
*gtid*) echo "$@" > ran; exit;;
*TCP*) echo "Access denied; you need (at least one of) the RELOAD or FLUSH_TABLES privilege(s) for this operation (1227)";;
*) echo "Got error: 2002: Can't connect to local MySQL server through socket '/run/mysqld/mysqld.sock' (2)";;
esac >&2; exit 2`,
  );
  await run("mysqldump", { args: ["--routines", "--events", "--host=localhost", "--", "wp"] });
  expect(read("ran")).toBe("--routines --host=localhost --protocol=TCP --loose-set-gtid-purged=OFF -- wp");

  const refused = { desktopDatabaseFailureKind: "connection_refused" };
  await expect(run("mysqldump", { args: ["--socket=/gone", "--", "wp"] })).rejects.toMatchObject(refused);
});

test("if the client includes no such tool, the error is about the user's own", async () => {
  const { addManagedTools, addTool, run } = createRunner();
  addTool("pg_dump", TOO_OLD);
  await expect(run("pg_dump")).rejects.toMatchObject({
    message: expect.stringMatching(/^pg_dump 15.1 cannot dump PostgreSQL server 17.2 \(Debian\)\./),
    userMessage: expect.stringMatching(/^Install a pg_dump client/),
  });
  addManagedTools({ "ubuntu24.04": "exit 0" });
  await expect(run("mysqldump")).rejects.toMatchObject({
    desktopInitErrorCode: "desktop_database_dump_tool_missing",
    desktopInitErrorReason: "mysqldump",
  });
});

test.each<[DatabaseDumpToolName, string, string]>([
  ["pg_dump", 'could not translate host name "x"; connection to server failed: Connection refused', "host_unresolved"],
  ["pg_dump", 'connection to server at "x"\nfailed: Connection refused', "connection_refused"],
  [
    "pg_dump",
    'on socket "/x" failed: No such file or directory\n\tIs the server running locally',
    "connection_refused",
  ],
  ["pg_dump", 'connection to database "x" failed: FATAL:  role "y" does not exist', "authentication_failed"],
  ["pg_dump", 'FATAL:  database "x" does not exist', "database_missing"],
  ["pg_dump", "permission denied for table x", "permission_denied"],
  ["pg_dump", "Connection refused: connection to server failed:", "unknown"],
  ["mysqldump", "Access denied for user 'x'@'y' (using password: NO)", "password_missing"],
  ["mysqldump", "Access denied for user 'x'@'y' (using password: YES)", "authentication_failed"],
  ["mysqldump", "Access denied for user 'x'@'y' to database 'z'", "permission_denied"],
  ["mysqldump", "x has insufficent privileges to SHOW CREATE FUNCTION `y`!", "permission_denied"],
  ["mysqldump", "Can't connect to local MySQL server through socket", "connection_refused"],
  ["mysqldump", "Can't connect to server on 'x' (115)", "connection_refused"],
  ["mysqldump", "Unknown server host 'x' (-2)", "host_unresolved"],
  // A long text that nearly matches mustn't take long.
  ["pg_dump", "connection to server failed: database ".repeat(25_000), "unknown"],
])("recognizes the failure when %s says %.60s", (toolName, stderr, kind) => {
  expect(classifyDatabaseDumpFailure({ stderr, toolName })).toBe(kind);
});
