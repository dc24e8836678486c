import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestHome, TEST_SECRET, type TestHome } from "../testing/create-test-home.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { normalizeAgentConfigSelection, readAgentConfigItems } from "./agent-config-selection.ts";
import { scanDesktopAgentConfig } from "./scan-desktop-agent-config.ts";
import { upgradeDesktopAgentConfigScan } from "./upgrade-desktop-agent-config-scan.ts";

async function scan(home: TestHome, options: Parameters<typeof scanDesktopAgentConfig>[0] = {}) {
  const logged: unknown[] = [];
  const result = await scanDesktopAgentConfig({
    env: {},
    homeDir: home.homeDir,
    localRepoRoot: `${home.projectRoot}/`,
    log: (...line) => void logged.push(...line),
    ...options,
  });
  const find = (itemId: string) => result.agentConfig.items.find(({ id }) => id === itemId);
  return { ...result, find, logged: JSON.stringify(logged) };
}

test("lists everything that may travel, and shows people no secrets", async () => {
  const { agentConfig, agentConfigSelection, logged } = await scan(createTestHome());
  const shown = agentConfig.items.map(({ id, maskedSecret }) => [id, agentConfigSelection[id], maskedSecret]);
  expect(shown).toEqual([
    ["claude:memory:CLAUDE.md", true, null],
    ["claude:settings", true, null],
    ["claude:skills", true, null],
    ["claude:commands", true, null],
    ["claude:agents", true, null],
    ["claude:hooks", false, null],
    ["claude:permissions", false, null],
    ["claude:mcp:user:tracker", true, "headers.Authorization ****"],
    ["claude:mcp:user:docs:internal", true, "env.KEY_FILE ****, env.TOKEN ****"],
    ["claude:mcp:user:database", false, null],
    ["claude:mcp:user:preview", false, null],
    ["claude:mcp:project:notes", true, null],
    ["codex:memory:AGENTS.md", true, null],
    ["codex:skills", true, null],
    ["codex:settings", true, null],
    ["codex:mcp:search", true, "bearer_token_env_var ****"],
    ["codex:mcp:local files", false, "env.KEY_FILE ****, env.GONE ****"],
    [expect.stringMatching(/^claude:mcp:user:docs:internal:credential-file:[\da-f]{16}$/), true, null],
    [expect.stringMatching(/^codex:mcp:local files:credential-file:[\da-f]{16}$/), false, null],
  ]);
  expect(agentConfig.totalSizeBytes).toBe(agentConfig.items.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0));
  expect(agentConfig.parseWarnings).toEqual([]);
  expect(logged).toContain('"itemCount":19');
  expect(logged).not.toContain(TEST_SECRET);
});

test("warns about settings that can't be parsed, and still lists their files", async () => {
  const home = createTestHome();
  home.write({
    ".claude.json": "",
    ".claude/.claude.json": '{"mcpServers": {"late": {}}}',
    ".claude/settings.json": `{"env": {"TOKEN": ${TEST_SECRET}}}`,
    ".codex/config.toml": `token = ${TEST_SECRET}`,
  });
  const { agentConfig } = await scan(home);
  expect(agentConfig.parseWarnings).toEqual([
    `${home.homeDir}/.claude.json: Invalid JSON at line 1, column 1.`,
    `${home.homeDir}/.claude/settings.json: Invalid JSON at line 1, column 19.`,
    `${home.homeDir}/.codex/config.toml: Invalid TOML at line 1, column 9.`,
  ]);
  expect(agentConfig.items.map(({ category }) => category)).toEqual([
    "memory_file",
    "settings",
    "skill",
    "command",
    "subagent",
    "memory_file",
    "skill",
  ]);
});

test.each([
  ["the usual place", {}, [".claude.json", ".claude-work.json", ".claude/.claude.json"], ".claude.json"],
  ["an older place", {}, [".claude/.config.json", ".claude.json"], ".claude/.config.json"],
  ["the name that another build uses", {}, [".claude-work.json", ".claude/.claude.json"], ".claude-work.json"],
  [
    "inside CLAUDE_CONFIG_DIR",
    { CLAUDE_CONFIG_DIR: " own " },
    ["own/.claude/.config.json"],
    "own/.claude/.config.json",
  ],
  ["not outside CLAUDE_CONFIG_DIR", { CLAUDE_CONFIG_DIR: "own" }, [".claude.json"], null],
])("finds Claude Code's state file: %s", async (_case, env: NodeJS.ProcessEnv, files, expected) => {
  const { root, write } = createTestProject();
  write(Object.fromEntries(files.map((file) => [file, "{}"])));
  const { agentConfig } = await scanDesktopAgentConfig({
    env: env.CLAUDE_CONFIG_DIR ? { CLAUDE_CONFIG_DIR: join(root, env.CLAUDE_CONFIG_DIR.trim()) } : {},
    homeDir: root,
    log: () => {},
  });
  expect(agentConfig.sources.claude?.statePath).toBe(expected && join(root, expected));
});

test("scans a folder with pipes, broken links and circular links", async () => {
  const home = createTestHome();
  const skills = join(home.homeDir, ".claude/skills");
  execFileSync("mkfifo", [join(skills, "pipe"), join(home.homeDir, ".codex/AGENTS.override.md")]);
  rmSync(join(home.homeDir, ".claude/CLAUDE.md"));
  execFileSync("mkfifo", [join(home.homeDir, ".claude/CLAUDE.md")]);
  symlinkSync("gone", join(skills, "missing"));
  symlinkSync("pong", join(skills, "ping"));
  symlinkSync("ping", join(skills, "pong"));
  symlinkSync("..", join(skills, "review/up"));
  symlinkSync(join(home.homeDir, "keys"), join(skills, "keys"));

  const { find } = await scan(home);
  expect(find("claude:memory:CLAUDE.md")).toBeUndefined();
  const { fileWarnings = [], sizeBytes } = find("claude:skills") ?? {};
  expect(fileWarnings.map(({ code, relativePath }) => `${relativePath} ${code}`).sort()).toEqual([
    "keys external_symlink",
    "missing symlink_target_missing",
    "ping symlink_cycle",
    "pong symlink_cycle",
    "review/up symlink_cycle",
  ]);
  expect(sizeBytes).toBe("# Review\n# Deep review\n".length + `{"token":"${TEST_SECRET}"}\n`.length);
});

test("a secret that looks like a path doesn't count as a file, and an unreadable file fails the scan", async () => {
  const home = createTestHome();
  const env = { KEY: `/${"k".repeat(300)}`, ZERO: "/a\0b", FOLDER: home.homeDir };
  home.write({ ".claude.json": JSON.stringify({ mcpServers: { a: { env } } }) });
  expect((await scan(home)).agentConfig.items.filter(({ agent }) => agent === "claude").at(-1)?.id).toBe(
    "claude:mcp:user:a",
  );
  rmSync(join(home.homeDir, ".claude/settings.json"));
  mkdirSync(join(home.homeDir, ".claude/settings.json"));
  await expect(scan(home)).rejects.toThrow("EISDIR");
});

test("single skills can be chosen, and none of their files is selected twice", async () => {
  const home = createTestHome();
  home.write({ ".claude/skills/SKILL.md": "top", ".claude/skills/reviewer/SKILL.md": "other" });
  const { agentConfig, find } = await scan(home, { individualSkills: true });
  const skills = agentConfig.items.filter(({ agent, category }) => agent === "claude" && category === "skill");
  expect(skills.map(({ id, label, sizeBytes }) => [id, label, sizeBytes])).toEqual([
    ["claude:skills", "All Claude skills", 31],
    ["claude:skill:review", "review", 23],
    ["claude:skill:review/deep", "review/deep", 14],
    ["claude:skill:reviewer", "reviewer", 5],
  ]);
  expect(find("claude:skill:review/deep")?.source).toMatchObject({ relativePath: "review/deep" });

  const choose = (...ids: string[]) => {
    const selection = Object.fromEntries([...ids, "unknown"].map((id) => [id, true]));
    const normalized = normalizeAgentConfigSelection({ agentConfig, selection });
    expect(Object.keys(normalized)).toEqual(agentConfig.items.map(({ id }) => id));
    return Object.keys(normalized).filter((id) => normalized[id]);
  };
  expect(choose("claude:skills", "claude:skill:review")).toEqual(["claude:skills"]);
  expect(choose("claude:skill:review", "claude:skill:review/deep", "claude:skill:reviewer")).toEqual([
    "claude:skill:review",
    "claude:skill:reviewer",
  ]);
});

test("adds hooks to a scan that was saved before they had an item of their own", async () => {
  const home = createTestHome();
  const { agentConfig } = await scan(home);
  const old = { ...agentConfig, version: 1, items: agentConfig.items.filter(({ id }) => id !== "claude:hooks") };
  const upgrade = async (settings: object, selected: boolean) => {
    home.write({ ".claude/settings.json": JSON.stringify(settings) });
    const upgraded = await upgradeDesktopAgentConfigScan({
      agentConfig: old,
      agentConfigSelection: { "claude:settings": selected },
    });
    expect(upgraded.agentConfig?.version).toBe(2);
    const ids = readAgentConfigItems(upgraded.agentConfig).map(({ id }) => id);
    return [ids.indexOf("claude:hooks"), upgraded.agentConfigSelection?.["claude:hooks"]];
  };
  const hooks = (type: string) => ({ hooks: { Stop: [{ hooks: [{ type }] }] } });
  expect(await upgrade(hooks("prompt"), true)).toEqual([2, true]);
  expect(await upgrade(hooks("prompt"), false)).toEqual([2, false]);
  expect(await upgrade(hooks("command"), true)).toEqual([2, false]);
  expect(await upgrade({}, true)).toEqual([-1, undefined]);
  const current = { agentConfig, agentConfigSelection: {} };
  expect(await upgradeDesktopAgentConfigScan(current)).toBe(current);
});
