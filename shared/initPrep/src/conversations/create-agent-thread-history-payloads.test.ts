import { createHash } from "node:crypto";
import { appendFileSync, existsSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestHome } from "../testing/create-test-home.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { installConversations } from "../testing/install-conversations.ts";
import type { AgentThreadItem } from "./agent-thread-history.ts";
import { createAgentThreadHistoryPayloads } from "./create-agent-thread-history-payloads.ts";
import { scanDesktopAgentThreadImportHistory } from "./scan-desktop-agent-thread-import-history.ts";

const scan = (homeDir: string) => scanDesktopAgentThreadImportHistory({ env: {}, homeDir, log: () => {} });

async function prepare() {
  const { homeDir } = createTestHome();
  const { agentThreadHistory } = await scan(homeDir);
  const stagingRoot = join(homeDir, "staging");
  const log = vi.spyOn(console, "info").mockImplementation(() => {});
  const stage = (options: Partial<Parameters<typeof createAgentThreadHistoryPayloads>[0]> = {}) =>
    createAgentThreadHistoryPayloads({
      agentThreadHistory,
      agentThreadHistorySelection: Object.fromEntries(agentThreadHistory.items.map(({ id }) => [id, true])),
      stagingRoot,
      ...options,
    });
  return { items: agentThreadHistory.items, stagingRoot, stage, log };
}

test("conversations arrive in a fresh home folder as they were", async () => {
  const { items, stagingRoot, stage, log } = await prepare();
  const staged = await stage();
  const { root: homeDir } = createTestProject();
  const files = installConversations({ stagingRoot, homeDir });
  const hashes = files.map(({ path }) => createHash("sha256").update(readFileSync(path)).digest("hex"));
  expect(hashes).toEqual(files.map(({ sha256 }) => sha256));

  const describe = ({ id, firstUserMessage, sizeBytes }: AgentThreadItem) => `${id} ${firstUserMessage} ${sizeBytes}`;
  const arrived = (await scan(homeDir)).agentThreadHistory.items;
  expect(arrived.map(describe).sort()).toEqual(items.map(describe).sort());

  const manifest = JSON.parse(readFileSync(staged.manifestPath!, "utf8"));
  expect(manifest).toMatchObject({
    selectedItemIds: items.map(({ id }) => id).sort(),
    copiedFileCount: 4,
    threads: [
      { backend: "claude", fileCount: 2, hasUserMessage: true, warning: null },
      { installTarget: "codex_sessions", title: "Slow build" },
      { installTarget: "codex_archived_sessions", archived: true },
    ],
  });
  expect(staged).toMatchObject({ includeAgentThreadHistory: true, selectedThreadCount: 3, copiedFileCount: 4 });
  expect(staged.sizeBytes).toBe(manifest.payloadSizeBytes + statSync(staged.manifestPath!).size);
  const inventory = staged.inventoryAccumulator.toInventoryCategory();
  expect(inventory).toMatchObject({ totalFileCount: 3, totalSizeBytes: manifest.payloadSizeBytes });
  expect(JSON.stringify(log.mock.calls)).not.toMatch(/build|colours|package/);
});

test("the error for a deleted conversation names its title", async () => {
  const { items, stage } = await prepare();
  const item = items.find(({ title }) => title === "Slow build")!;
  rmSync(item.localFiles[0]!.localPath);
  await expect(stage()).rejects.toMatchObject({
    code: "ENOENT",
    userMessage: expect.stringContaining('"Slow build" was deleted or moved'),
  });
});

test("writes nothing if no conversation is chosen", async () => {
  const { items, stagingRoot, stage } = await prepare();
  const agentThreadHistorySelection = { [items[0]!.id]: "yes" as unknown as boolean };
  expect(await stage({ agentThreadHistorySelection })).toMatchObject({
    includeAgentThreadHistory: false,
    manifestPath: null,
    sizeBytes: 0,
  });
  expect(existsSync(stagingRoot)).toBe(false);
});

type Change = (item: AgentThreadItem, file: AgentThreadItem["localFiles"][number]) => unknown;

test.each<[string, RegExp, Change]>([
  [
    "became a link",
    /source is not a file: \//,
    (_, { localPath }) => {
      rmSync(localPath);
      symlinkSync("/etc/hostname", localPath);
    },
  ],
  ["has no files", /missing local file records: codex:/, (item) => Object.assign(item, { localFiles: [] })],
  ["has a file twice", /Duplicate agent thread archive path: agent-/, (item, file) => item.localFiles.push(file)],
  ["has a relative path", /path must be absolute/, (_, file) => Object.assign(file, { localPath: "x.jsonl" })],
  [
    "has a file for another install target",
    /does not match selected thread/,
    (item) => Object.assign(item, { installTarget: "claude_projects" }),
  ],
  [
    "has an unknown install target",
    /Unsupported agent thread install target: etc/,
    (_, file) => Object.assign(file, { installTarget: "etc" }),
  ],
  ...["../x", "/x", "C:/x", "C:\\x", "a/../../b", ".", "", "a\0b"].map((path): [string, RegExp, Change] => [
    `has an unsafe path: ${JSON.stringify(path)}`,
    /Unsafe agent thread install path/,
    (_, file) => Object.assign(file, { installPath: path }),
  ]),
])("writes no manifest if a conversation %s", async (_case, message, change) => {
  const { items, stagingRoot, stage } = await prepare();
  const item = items.find(({ backend }) => backend === "codex")!;
  change(item, item.localFiles[0]!);
  await expect(stage()).rejects.toThrow(message);
  expect(existsSync(join(stagingRoot, "agent-thread-history/agent-thread-history.json"))).toBe(false);
});

test("fails if an agent keeps writing to a conversation while it is copied", async () => {
  const { stagingRoot, stage } = await prepare();
  const afterCopy = ({ localPath }: { localPath: string }) => appendFileSync(localPath, "{}\n");
  await expect(stage({ afterCopy })).rejects.toMatchObject({
    message: expect.stringMatching(/^Agent thread source changed while staging: \//),
    userMessage: expect.stringContaining('still writing to the conversation "Add a dark theme."'),
  });
  expect(existsSync(join(stagingRoot, "agent-thread-history/agent-thread-history.json"))).toBe(false);
});

test("normalizes install paths, and leaves absolute paths of this computer out", async () => {
  const { items, stagingRoot, stage } = await prepare();
  const item = items.find(({ backend }) => backend === "codex")!;
  Object.assign(item.localFiles[0]!, { installPath: "a\\./b//x/../c.jsonl", sourcePath: "C:\\Users\\mira" });
  await stage({ agentThreadHistorySelection: { [item.id]: true } });
  const manifest = readFileSync(join(stagingRoot, "agent-thread-history/agent-thread-history.json"), "utf8");
  expect(JSON.parse(manifest).threads[0].files).toMatchObject([
    { installPath: "a/b/c.jsonl", sourcePath: "a/b/c.jsonl" },
  ]);
});
