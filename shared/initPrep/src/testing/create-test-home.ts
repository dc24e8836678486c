/*
 * Fills a temporary folder with the settings and conversations of two coding agents, including
 * awkward cases that code reading them has to handle. One known secret is planted in tokens,
 * headers, arguments, history and even a path, so a test can search any output for it. The
 * builders take the home and project paths because several settings hold absolute paths into the
 * folder, which differs for each test.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { createTestProject, type TestProject } from "./create-test-project.ts";
import { buildTestConversations } from "./test-conversations.ts";

/** Part of each secret in the test home. Tests check that it appears nowhere else. */
export const TEST_SECRET = "s3cret";

export interface TestHome extends TestProject {
  /** The same as `root`. */
  homeDir: string;
  /** The path of the project that the agents know. The folder doesn't exist. */
  projectRoot: string;
}

/** A person's home folder after a year of use of both coding agents: settings and conversations. */
export function createTestHome(): TestHome {
  const files = createTestProject();
  const { root: homeDir, write } = files;
  const projectRoot = join(homeDir, "work/app");
  // The contents refer to each other: the `KEY_FILE` settings of both agents point at
  // `keys/mcp.json`, so moving that file means changing both builders.
  write({
    "keys/mcp.json": `{"token":"${TEST_SECRET}"}\n`,
    ".claude.json": JSON.stringify(buildClaudeState(homeDir, projectRoot)),
    ".claude/settings.json": JSON.stringify(claudeSettings, null, 2),
    ".claude/CLAUDE.md": "Answer briefly.\n",
    ".claude/skills/review/SKILL.md": "# Review\n",
    ".claude/skills/review/deep/SKILL.md": "# Deep review\n",
    ".claude/skills/.trash/old/SKILL.md": "# Old\n",
    ".claude/commands/ship.md": "Ship it.\n",
    "dotfiles/agents/tester.md": "You test.\n",
    ".codex/config.toml": buildCodexConfig(homeDir),
    ".codex/AGENTS.md": "Write tests.\n",
    ".codex/skills/plan/SKILL.md": "# Plan\n",
    ...buildTestConversations(projectRoot),
  });
  // Makes the agents folder a link, so `tester.md` is reached through `.claude/agents` but lies in
  // `dotfiles`. This must follow the write, which creates `.claude`.
  symlinkSync(join(homeDir, "dotfiles/agents"), join(homeDir, ".claude/agents"));
  return { ...files, homeDir, projectRoot };
}

/**
 * Lists one project under two keys, with and without a final slash, each holding different
 * settings. The servers vary too: one URL has spaces around it, one name contains a colon, and
 * some have no `type`.
 */
function buildClaudeState(homeDir: string, projectRoot: string) {
  return {
    theme: "dark",
    hasCompletedOnboarding: true,
    oauthAccount: { emailAddress: "mira@example.com" },
    primaryApiKey: TEST_SECRET,
    mcpServers: {
      tracker: { type: "http", url: " https://tracker.example.com/mcp ", headers: { Authorization: TEST_SECRET } },
      "docs:internal": { type: "stdio", env: { KEY_FILE: join(homeDir, "keys/mcp.json"), TOKEN: TEST_SECRET } },
      database: { command: "db-mcp", args: ["--password", TEST_SECRET] },
      preview: { url: "http://localhost:3000/mcp" },
    },
    projects: {
      // From an earlier session, with the path written differently.
      [`${projectRoot}/`]: { allowedTools: ["Bash(ls)"], history: [{ display: TEST_SECRET }] },
      [projectRoot]: { mcpServers: { notes: { type: "sse", url: "https://notes.example.com/sse" } } },
    },
  };
}

/**
 * The blank entry among the allowed permissions is deliberate input, like the secret in `env`.
 */
const claudeSettings = {
  model: "opus",
  env: { SERVICE_TOKEN: TEST_SECRET },
  enabledPlugins: { "lint@market": true },
  hooks: { Stop: [{ hooks: [{ type: "command", command: "say done" }] }] },
  permissions: { allow: ["Bash(npm test)", " "], deny: ["Read(.env)"], defaultMode: "plan" },
};

/**
 * Paths go into the TOML strings unescaped, so the home folder's path must not contain quotes or
 * backslashes.
 */
function buildCodexConfig(homeDir: string): string {
  return `
model = "gpt-5-codex"
hide_agent_reasoning = true
notify = ["notify-send"]

[projects."${homeDir}/work/app"]
trust_level = "trusted"

[mcp_servers.search]
url = "https://search.example.com/mcp"
bearer_token_env_var = "SEARCH_TOKEN"
startup_timeout_sec = 10
tool_timeout_sec = 60.0

[mcp_servers."local files"]
command = "files-mcp"
env = { KEY_FILE = "${homeDir}/keys/mcp.json", GONE = "/gone/${TEST_SECRET}" }
`;
}
