/*
 * Lets the real `psql` program query the practice server over a local TCP port and compares its
 * CSV output.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { findPostgresProgram } from "../../../find-postgres-program.ts";
import { createPracticePostgres } from "./create-practice-postgres.ts";

test("psql gets in and sees which machine answers its queries", async ({ signal }) => {
  // Each connection gets a server of its own, with the socket piped in and its replies piped back.
  using server = Object.assign(
    createServer((socket) => socket.pipe(createPracticePostgres("harbor-api, port 5432")).pipe(socket)),
    { [Symbol.dispose]: () => void server.close() },
  );
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const query = ["--no-psqlrc", "--csv", "--command", "select 'größe'"];
  const psql = promisify(execFile)(findPostgresProgram("psql"), [`host=localhost port=${port} user=mira`, ...query], {
    signal,
    killSignal: "SIGKILL",
  });
  // The place is the column's name, quoted for its comma. The umlaut shows that lengths count
  // bytes, not characters.
  expect((await psql).stdout).toBe(`"harbor-api, port 5432"\nselect 'größe'\n`);
});
