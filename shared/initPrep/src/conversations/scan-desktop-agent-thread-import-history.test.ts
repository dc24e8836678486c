/*
 * Runs the whole scan against throwaway home folders, with real files, repositories, pipes and
 * links, and checks the list, warnings and log that come back. Each test writes its transcripts
 * first, then goes through `scan`, which supplies an empty environment so that variables of the
 * machine can't redirect it. The cases cover order and titles, damaged transcripts, the project
 * scope across worktrees, and files that could block or trap the scan.
 */
import { execFileSync } from "node:child_process";
import { symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { buildClaudeTranscript, buildCodexTranscript } from "../testing/build-transcripts.ts";
import { createTestHome } from "../testing/create-test-home.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { TEST_THREAD_IDS } from "../testing/test-conversations.ts";
import { scanDesktopAgentThreadImportHistory } from "./scan-desktop-agent-thread-import-history.ts";

/**
 * Spreads `options` last, so that a test can replace `env` or `log`. What was logged becomes one
 * string, in which a test can look for text that must not be there.
 */
async function scan(options: Parameters<typeof scanDesktopAgentThreadImportHistory>[0]) {
  const logged: unknown[] = [];
  const result = await scanDesktopAgentThreadImportHistory({
    env: {},
    log: (...line) => void logged.push(...line),
    ...options,
  });
  const { items, scanWarnings } = result.agentThreadHistory;
  return { ...result, items, warnings: scanWarnings, logged: JSON.stringify(logged) };
}

/** A path with a thread id, as Codex transcripts have it. The id ends with the number. */
const codexPath = (number: number) =>
  `.codex/sessions/rollout-0199a213-81c0-7800-8aa1-${String(number).padStart(12, "0")}.jsonl`;

test("conversations with both agents are listed, the newest first", async () => {
  const { homeDir, projectRoot } = createTestHome();
  const folder = `.claude/projects/${projectRoot.replace(/\W/g, "-")}`;
  const { codex, archivedCodex, claude } = TEST_THREAD_IDS;
  const rollout = `2026/03/01/rollout-2026-03-01T10-00-00-${codex}.jsonl`;
  const touch = (path: string, seconds: number) => utimesSync(join(homeDir, path), seconds, seconds);
  // The conversation's own transcript is its oldest file, but its sub-agent's is the newest of
  // all, which puts the conversation first. The 3,000.0006 seconds are 50 minutes and 0.6 ms,
  // listed as 00:50:00.001.
  touch(`${folder}/${claude}.jsonl`, 1_000);
  touch(`${folder}/${claude}/subagents/agent-a1.jsonl`, 3_000.0006);
  // Both Codex transcripts get the same time, so their order rests on the path:
  // `archived_sessions` comes before `sessions`.
  touch(`.codex/sessions/${rollout}`, 2_000);
  touch(`.codex/archived_sessions/rollout-2026-02-01T10-00-00-${archivedCodex}.jsonl`, 2_000);

  const { agentThreadHistory, agentThreadHistorySelection, items, logged } = await scan({ homeDir });
  expect(items).toMatchObject([
    {
      backend: "claude",
      sourceKind: "claude_parent",
      backendThreadId: claude,
      title: "Add a dark theme.",
      firstAssistantMessage: "I'll look at the colours first.",
      sourcePath: `~/${folder}/${claude}.jsonl`,
      lastUpdatedAt: "1970-01-01T00:50:00.001Z",
      fileCount: 2,
      localFiles: [
        {},
        { installTarget: "claude_projects", sourcePath: expect.stringMatching(/^projects\/.*agent-a1/) },
      ],
    },
    { backendThreadId: archivedCodex, archived: true, title: "Rename the package.", scope: "current_project" },
    {
      backendThreadId: codex,
      archived: false,
      title: "Slow build",
      firstUserMessage: "Why is the build slow?",
      installTarget: "codex_sessions",
      localFiles: [{ installPath: rollout, sourcePath: `sessions/${rollout}` }],
      warning: null,
    },
  ]);
  // Every id must be in the selection, and none may be chosen beforehand.
  expect(agentThreadHistorySelection).toEqual(Object.fromEntries(items.map(({ id }) => [id, false])));
  expect(agentThreadHistory).toMatchObject({
    itemCount: 3,
    totalSizeBytes: items.flatMap(({ localFiles }) => localFiles).reduce((sum, file) => sum + file.sizeBytes, 0),
    scanWarnings: [],
  });
  expect(logged).toContain('"countsByBackend":{"claude":1,"codex":2}');
  // These words occur in the titles and messages above. The log may hold counts, but nothing that
  // was said.
  expect(logged).not.toMatch(/build|colours|package/);
  // A second scan must give equal items, ids included, so a scan may not change what it reads.
  expect((await scan({ homeDir })).items).toEqual(items);
});

test("lists damaged transcripts, and skips those that aren't a person's conversation", async () => {
  const { root: homeDir, write } = createTestProject();
  const meta = (source: unknown) => `${JSON.stringify({ type: "session_meta", payload: { source, cwd: "/x" } })}\n`;
  const snapshot = '{"type":"file-history-snapshot"}\n';
  // Codex files 1 and 2 name a sub-agent and are skipped, while the array in 3 is neither text nor
  // a record, so 3 is listed. File 5 fills the first-line limit without a line break.
  // `notes.jsonl` has no thread id in its name. Among the Claude files, `snapshots` holds nothing
  // else, `nameless` has no id, `agent-a1` is a side chain, and `no-project` lies outside a
  // project's folder, so these four are skipped.
  write({
    [codexPath(1)]: meta({ subagent: "review" }),
    [codexPath(2)]: meta({ subAgent: {} }),
    [codexPath(3)]: meta({ subagent: [] }),
    [codexPath(4)]: '{"text": "pri"vate"}\n',
    [codexPath(5)]: " ".repeat(262_144),
    [codexPath(6)]: "",
    ".codex/sessions/notes.jsonl": meta("cli"),
    ".claude/projects/p/snapshots.jsonl": `${snapshot}\n${snapshot}`,
    ".claude/projects/p/snapshots-and-more.jsonl": `${snapshot}{}`,
    ".claude/projects/p/deep/named-inside.jsonl": '{}\r\n{"session_id":" inside "}',
    ".claude/projects/p/deep/nameless.jsonl": "{}",
    ".claude/projects/p/agent-a1.jsonl": '{"isSidechain":true}\n{}',
    ".claude/projects/p/agent-main.jsonl": '{"isSidechain":false}',
    ".claude/projects/p/sidechain.jsonl": '{"isSidechain":true}',
    ".claude/projects/no-project.jsonl": '{"sessionId":"x"}',
    ".claude/projects/p/large.jsonl": buildClaudeTranscript({
      id: "large",
      cwd: "/x",
      prompt: "Hello",
      answer: "Hi",
      sizeBytes: 600_000,
    }),
  });
  const { items, warnings } = await scan({ homeDir });
  // The last six characters tell the conversations apart: `snapshots-and-more` becomes `d-more`,
  // `sidechain` becomes `echain`.
  const listed = items.map(({ backendThreadId, warning }) => [backendThreadId.slice(-6), warning?.details.error]);
  // Must be `toStrictEqual`: `toEqual` ignores keys whose value is undefined, and wouldn't notice
  // if a conversation without a warning were missing.
  expect(Object.fromEntries(listed)).toStrictEqual({
    "000003": undefined,
    "000004": "Invalid JSON at line 1, column 15.",
    "000005": "First JSONL line exceeded 262144 bytes.",
    "000006": undefined,
    "d-more": undefined,
    inside: undefined,
    large: undefined,
    "t-main": undefined,
    echain: undefined,
  });
  // Codex is scanned first, so its warning leads. The large transcript has over 524,288 bytes and
  // is still listed, with the warning about its sub-agents.
  expect(warnings).toMatchObject([
    { code: "codex_thread_id_missing", details: { sourcePath: "sessions/notes.jsonl" } },
    { code: "claude_subagent_reference_scan_truncated", details: { scannedBytes: 524_288 } },
  ]);
});

test("a conversation in any of the project's worktrees belongs to the project", async () => {
  const { root: homeDir, write, createRepo, git } = createTestProject();
  createRepo("work/app");
  git("work/app", "worktree", "add", "--quiet", "../../elsewhere/fix");
  // Registers the whole home folder as a worktree, as a repository from elsewhere could.
  git("work/app", "worktree", "add", "--quiet", "../claim");
  // Git takes a worktree's place from this file, so its list now names the home folder. If the
  // scan believed that, `work/app-2` and `work` would count as the project's.
  write({ "work/app/.git/worktrees/claim/gitdir": `${homeDir}/.git\n` });
  symlinkSync(join(homeDir, "work"), join(homeDir, "link"));
  // In turn: a link to the repository, a deleted folder inside a worktree, a neighbour whose name
  // merely begins like the repository's, the folder around the repository, and a path that can't
  // be placed. Each folder is also the prompt, by which `listScopes` tells the conversations
  // apart.
  const folders = ["link/app", "elsewhere/fix/gone", "work/app-2", "work", "../relative"];
  const transcripts = folders.map((folder, index) => [
    codexPath(index),
    buildCodexTranscript({
      id: "x",
      cwd: folder.startsWith("..") ? folder : join(homeDir, folder),
      prompt: folder,
      answer: "",
    }),
  ]);
  write(Object.fromEntries(transcripts));

  const repo = { repoRoot: join(homeDir, "work/app") };
  // With `true`, the repository is itself the project. With `false`, the project is the folder
  // `work`, and its repositories come from `repos`.
  const listScopes = async (projectRootIsGitRepo: boolean, repos = [repo]) => {
    const projectRoot = projectRootIsGitRepo ? repo.repoRoot : join(homeDir, "work");
    const { items } = await scan({ homeDir, projectLayout: { projectRoot, projectRootIsGitRepo, repos } });
    return Object.fromEntries(items.map(({ firstUserMessage, scope }) => [firstUserMessage, scope]));
  };
  const scopes = {
    "link/app": "current_project",
    "elsewhere/fix/gone": "current_project",
    "work/app-2": "other_project",
    work: "other_project",
    "../relative": "unknown_scope",
  };
  expect(await listScopes(true)).toEqual(scopes);
  // Only `work` changes, because it now equals the project's root. `work/app-2` lies inside that
  // root but in none of the repositories, so it stays outside the project.
  expect(await listScopes(false)).toEqual({ ...scopes, work: "current_project" });
  // Without repositories there is no scope to compare with, so even the relative path counts as
  // the project's.
  expect(new Set(Object.values(await listScopes(false, [])))).toEqual(new Set(["current_project"]));
});

test("pipes and circular links in an agent's folder don't block the scan", async () => {
  const { homeDir, write } = createTestHome();
  // Opening a pipe to read waits for a writer, and none ever comes. A scan that opened one of
  // these would hang until the test timed out.
  const pipe = (path: string) => execFileSync("mkfifo", [join(homeDir, path)]);
  const link = (target: string, path: string) => symlinkSync(join(homeDir, target), join(homeDir, path));
  const before = await scan({ homeDir });

  // This sub-agent's parent would be `deep/x.jsonl`, which becomes a pipe below. It lies too deep
  // for its path to give the id, so finding the id means looking into the parent.
  write({ ".claude/projects/p/deep/x/subagents/agent-1.jsonl": "{}" });
  pipe(".claude/projects/p/deep/x.jsonl");
  pipe(codexPath(1));
  pipe(".codex/state_5.sqlite");
  // Leads from the sessions back to the folder that holds them. Following it would never end.
  link(".codex", ".codex/sessions/circle");
  link(".codex/session_index.jsonl", codexPath(2));
  expect((await scan({ homeDir })).items).toEqual(before.items);

  // Two links that point at each other, so opening a path through either fails with ELOOP. That
  // deserves warnings, unlike the Claude folder, which is simply missing.
  link("turn", "return");
  link("return", "turn");
  const moved = await scan({ homeDir, env: { CODEX_HOME: join(homeDir, "turn"), CLAUDE_CONFIG_DIR: "/nowhere" } });
  expect(moved.items).toEqual([]);
  expect(moved.warnings).toMatchObject([
    { code: "agent_thread_scan_readdir_failed", details: { code: "ELOOP" } },
    { code: "agent_thread_scan_readdir_failed", details: { code: "ELOOP" } },
  ]);
});
