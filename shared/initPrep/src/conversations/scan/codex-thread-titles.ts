import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { isFile } from "../../git/is-file.ts";
import { cropSnippet } from "../transcripts/crop-snippet.ts";
import { parseJsonLine, splitLines } from "../transcripts/transcript-lines.ts";

const SESSION_INDEX_FILE = "session_index.jsonl";
const STATE_DB_FILE = "state_5.sqlite";
const TITLES_QUERY = "SELECT id, title FROM threads WHERE title IS NOT NULL AND trim(title) != ''";
/** After so many rows, the event loop gets a turn, so that windows don't freeze. */
const ROWS_AT_ONCE = 100;
const THREAD_ID = /[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}/i;

export type CodexThreadTitleResolver = (threadId: string) => string | null;

/** Codex keeps titles apart from its transcripts: an index has those that people gave, and a database the others. */
export async function createCodexThreadTitleResolver(codexDir: string): Promise<CodexThreadTitleResolver> {
  const [named, stored] = await Promise.all([
    collectTitles(join(codexDir, SESSION_INDEX_FILE), readSessionIndex),
    collectTitles(join(codexDir, STATE_DB_FILE), readStateDb),
  ]);
  return (threadId) => named.get(threadId) ?? stored.get(threadId) ?? null;
}

/** Finds a thread id anywhere in a text. */
export function extractCodexThreadId(value: unknown): string | null {
  return readText(value).match(THREAD_ID)?.[0].toLowerCase() ?? null;
}

interface TitleRow {
  id: unknown;
  title: unknown;
}

/** Returns no titles if the source can't be read: conversations are listed without titles, too. */
async function collectTitles(
  path: string,
  readRows: (path: string) => AsyncIterable<TitleRow>,
): Promise<Map<string, string>> {
  const titles = new Map<string, string>();
  if (!isFile(path)) return titles;
  let rowCount = 0;
  try {
    for await (const { id, title } of readRows(path)) {
      const [threadId, snippet] = [extractCodexThreadId(id), cropSnippet(title)];
      if (threadId && snippet) titles.set(threadId, snippet);
      rowCount += 1;
      if (rowCount % ROWS_AT_ONCE === 0) await setImmediate();
    }
    return titles;
  } catch {
    return new Map();
  }
}

async function* readSessionIndex(path: string): AsyncGenerator<TitleRow> {
  for (const line of splitLines(await readFile(path))) {
    const { id, thread_name: title } = readRecord(parseJsonLine(line));
    yield { id, title };
  }
}

async function* readStateDb(path: string): AsyncGenerator<TitleRow> {
  const { DatabaseSync } = await import("node:sqlite");
  const url = pathToFileURL(path);
  // Once Codex has ended, there is no -wal file. Without `immutable`, SQLite would create one and leave it behind.
  if (!(await exists(`${path}-wal`))) url.searchParams.set("immutable", "1");
  const database = new DatabaseSync(url, { readOnly: true });
  try {
    for (const { id, title } of database.prepare(TITLES_QUERY).iterate()) yield { id, title };
  } finally {
    database.close();
  }
}
