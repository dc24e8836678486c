import { execFile, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { chown, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { findPostgresProgram } from "../../../find-postgres-program.ts";

const run = promisify(execFile);

/** Below the ephemeral ports, which the system also gives to outgoing connections. */
const [FIRST_PORT, PORT_COUNT] = [20_000, 12_000];
/** The system's user for programs without any permissions. */
export const NOBODY = 65_534;

export interface PostgresServer extends AsyncDisposable {
  /** Variables with which PostgreSQL's programs connect to the server as its owner. */
  env: Record<"PGHOST" | "PGPORT" | "PGUSER" | "PGPASSWORD", string>;
  /** Runs SQL and returns the rows, a line for each. */
  query(database: string, sql: string): Promise<string>;
}

/**
 * Starts a PostgreSQL server on a free port. Without a `place`, it is empty, and its files are removed when it ends.
 */
export async function startPostgres({
  host = "127.0.0.1",
  place,
}: {
  host?: string;
  place?: string;
} = {}): Promise<PostgresServer> {
  const folder = place ?? (await mkdtemp(join(tmpdir(), "postgres-")));
  await mkdir(folder, { recursive: true });
  // PostgreSQL refuses to run as root.
  const owner = process.getuid?.() === 0 ? { uid: NOBODY, gid: NOBODY } : {};
  const options = { cwd: folder, ...owner };
  const passwordFile = join(folder, "password");
  const portFile = join(folder, "port");
  const data = join(folder, "data");
  if (!existsSync(passwordFile)) await writeFile(passwordFile, randomBytes(16).toString("hex"));
  const password = await readFile(passwordFile, "utf8");
  if (owner.uid) await chown(folder, owner.uid, owner.gid);
  const settings = [
    "--username=postgres",
    "--auth=scram-sha-256",
    `--pwfile=${passwordFile}`,
    "--encoding=UTF8",
    "--locale=C",
  ];
  if (!existsSync(data))
    await run(findPostgresProgram("initdb"), ["--no-sync", `--pgdata=${data}`, ...settings], options);
  // A killed server leaves this file behind, and its process id may be another program's by now.
  await rm(join(data, "postmaster.pid"), { force: true });

  const { port, server } = await listen();
  const env = { PGHOST: host, PGPORT: String(port), PGUSER: "postgres", PGPASSWORD: password };
  return {
    env,
    async query(database, sql) {
      const args = ["--no-psqlrc", "--tuples-only", "--no-align", "--set=ON_ERROR_STOP=1", "--command", sql];
      const { stdout } = await run(findPostgresProgram("psql"), args, {
        // Not as an argument: psql could mistake the name for a connection string.
        env: { ...process.env, ...env, PGDATABASE: database },
      });
      return stdout.trim();
    },
    async [Symbol.asyncDispose]() {
      const ended = server.exitCode === null && server.signalCode === null && once(server, "exit");
      // Ends at once, even with open connections.
      server.kill("SIGQUIT");
      await ended;
      if (!place) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };

  async function listen() {
    // The port stays the same for programs that know it from before.
    let port = existsSync(portFile) ? Number(await readFile(portFile, "utf8")) : findPort();
    for (; ; port = findPort()) {
      const args = ["-D", data, "-p", String(port), "-k", "", "-c", `listen_addresses=${host}`, "-c", "fsync=off"];
      const server = spawn(findPostgresProgram("postgres"), args, { ...options, stdio: ["ignore", "ignore", "pipe"] });
      let log = "";
      server.on("error", ({ message }) => {
        log += `FATAL: ${message}`;
      });
      for await (const text of server.stderr.setEncoding("utf8").iterator({ destroyOnReturn: false })) {
        log += text;
        if (!log.includes("ready to accept connections")) continue;
        server.stderr.resume();
        await writeFile(portFile, String(port));
        return { port, server };
      }
      if (log.includes("Address already in use")) continue;
      const reasons = Array.from(log.matchAll(/(?:FATAL|DETAIL): +(.+)/g), ([, reason]) => reason);
      throw new Error(`PostgreSQL can't start: ${reasons.join(". ") || log}`);
    }
  }
}

function findPort(): number {
  return FIRST_PORT + Math.floor(Math.random() * PORT_COUNT);
}
