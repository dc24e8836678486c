/*
 * Checks the title lookup against a real SQLite database, which a second connection holds open,
 * writes to, closes, and which is at last replaced by plain text. A new resolver is made for each
 * reading, since titles are collected once, when it is created.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { createCodexThreadTitleResolver } from "./codex-thread-titles.ts";

/**
 * The third id ends in a letter, so its upper-case form in the database differs and must still
 * match.
 */
const [named, stored, late] = [threadId("1"), threadId("2"), threadId("a")];

test("reads titles while Codex runs, and leaves no files behind after it has ended", async () => {
  const { root, write } = createTestProject();
  write({
    "session_index.jsonl": [
      { id: named, thread_name: "Old name" },
      { id: named, thread_name: "Name" },
      { id: stored, thread_name: " " },
    ]
      .map((record) => JSON.stringify(record))
      .join("\nno JSON\n"),
  });
  using codex = new DatabaseSync(join(root, "state_5.sqlite"));
  codex.exec("PRAGMA journal_mode = WAL; CREATE TABLE threads (id TEXT, title TEXT)");
  const add = codex.prepare("INSERT INTO threads VALUES (?, ?)");
  add.run(named, "Unnamed");
  add.run(stored, " Stored\ntitle ");
  add.run("", "Nobody's");
  // Holds an open write. Readers of a WAL database aren't blocked, but see only what was
  // committed, so `late` has no title yet.
  codex.exec("BEGIN IMMEDIATE");
  add.run(late.toUpperCase(), "Late");

  const readTitles = async () => [named, stored, late].map(await createCodexThreadTitleResolver(root));
  expect(await readTitles()).toEqual(["Name", "Stored title", null]);
  codex.exec("COMMIT");
  expect(await readTitles()).toEqual(["Name", "Stored title", "Late"]);
  // Closing the last connection removes the `-wal` file. The next reading must still find the
  // titles without creating such files anew.
  codex.close();
  expect(await readTitles()).toEqual(["Name", "Stored title", "Late"]);
  expect(readdirSync(root).sort()).toEqual(["session_index.jsonl", "state_5.sqlite"]);

  write({ "state_5.sqlite": "no database" });
  // A broken database costs only its own titles. Those from the index remain.
  expect(await readTitles()).toEqual(["Name", null, null]);
});

function threadId(end: string): string {
  return `0199a213-81c0-7800-8aa1-00000000000${end}`;
}
