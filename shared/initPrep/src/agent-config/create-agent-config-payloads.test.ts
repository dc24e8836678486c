import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { parse } from "smol-toml";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestHome, TEST_SECRET, type TestHome } from "../testing/create-test-home.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { installAgentConfig } from "../testing/install-agent-config.ts";
import { createAgentConfigPayloads } from "./create-agent-config-payloads.ts";
import { withImportedAgentSettings } from "./imported-agent-settings.ts";
import { scanDesktopAgentConfig } from "./scan-desktop-agent-config.ts";
import type { AgentConfigManifest } from "./staging/agent-config-manifest.ts";

/** Scans, calls `between`, then stages the items that `choose` selects. */
async function stage(
  home: TestHome,
  {
    choose = () => true,
    claudeCode = false,
    between = () => {},
    individualSkills = false,
  }: { choose?: (id: string) => boolean; claudeCode?: boolean; between?: () => void; individualSkills?: boolean } = {},
) {
  const { homeDir, projectRoot: localRepoRoot } = home;
  const { agentConfig } = await scanDesktopAgentConfig({
    env: {},
    homeDir,
    localRepoRoot,
    log: () => {},
    individualSkills,
  });
  between();
  const stagingRoot = join(homeDir, ".forgebay/staging");
  const log = vi.spyOn(console, "info").mockImplementation(() => {});
  const result = await createAgentConfigPayloads({
    agentConfig,
    agentConfigSelection: Object.fromEntries(agentConfig.items.map(({ id }) => [id, choose(id)])),
    localRepoRoot,
    selectedAgents: { codex: true, claudeCode },
    stagingRoot,
  });
  const logged = JSON.stringify(log.mock.calls);
  log.mockRestore();
  const read = (path: string) => readFileSync(join(stagingRoot, "agent-config", path), "utf8");
  const manifest = (): AgentConfigManifest => JSON.parse(read("agent-config.json"));
  return { ...result, stagingRoot, read, manifest, logged };
}

test("the staged settings work in a fresh home folder", async () => {
  const staged = await stage(createTestHome(), { claudeCode: true });
  const { root: homeDir } = createTestProject();
  const workdir = "/home/box/app";
  installAgentConfig({ stagingRoot: staged.stagingRoot, homeDir, workdir });
  const read = (path: string) => readFileSync(join(homeDir, path), "utf8");

  const arrived = await scanDesktopAgentConfig({ env: {}, homeDir, localRepoRoot: workdir, log: () => {} });
  expect(arrived.agentConfig.parseWarnings).toEqual([]);
  const ids = (wanted: readonly string[]) => wanted.filter((id) => !id.includes(":credential-file:")).sort();
  expect(ids(arrived.agentConfig.items.map(({ id }) => id))).toEqual(ids(staged.manifest().selectedItemIds));

  const state = JSON.parse(read(".claude.json"));
  expect(state).toMatchObject({ theme: "dark", projects: { [workdir]: { hasTrustDialogAccepted: true } } });
  expect(read(state.mcpServers["docs:internal"].env.KEY_FILE.slice(homeDir.length))).toContain(TEST_SECRET);
  expect(state.mcpServers["docs:internal"].env.TOKEN).toBe(TEST_SECRET);
  for (const key of ["oauthAccount", "primaryApiKey"]) expect(state).not.toHaveProperty(key);
  expect(JSON.parse(read(".claude/settings.json"))).toMatchObject({ model: "opus", hooks: { Stop: [{}] } });
  expect(parse(read(".codex/config.toml"), { integersAsBigInt: true })).toMatchObject({
    model: "gpt-5-codex",
    mcp_servers: { search: { startup_timeout_sec: 10n, tool_timeout_sec: 60 } },
  });
  expect(read(".codex/config.toml")).toContain("tool_timeout_sec = 60.0");
  expect(read(".claude/skills/review/deep/SKILL.md")).toBe("# Deep review\n");
  expect(existsSync(join(homeDir, ".claude/skills/.trash"))).toBe(false);
  expect(read(".claude/agents/tester.md")).toBe("You test.\n");
});

test("doesn't stage sign-ins that the settings link to, except the credential files of MCP servers", async () => {
  const home = createTestHome();
  vi.stubEnv("HOME", home.homeDir);
  onTestFinished(() => void vi.unstubAllEnvs());
  home.write({ ".aws/sso.json": '{"token":"session"}' });
  const places = [".claude/settings.json", ".claude/CLAUDE.md", ".codex/AGENTS.md", "keys/mcp.json"];
  const links = {
    ...Object.fromEntries(places.map((place) => [place, "../.aws/sso.json"])),
    ".codex/skills": "../.aws",
  };
  for (const [place, target] of Object.entries(links)) {
    rmSync(join(home.homeDir, place), { recursive: true });
    symlinkSync(target, join(home.homeDir, place));
  }
  symlinkSync("../../../.claude.json", join(home.homeDir, ".claude/skills/review/notes.json"));

  const { stagingRoot } = await stage(home);
  const staged = readdirSync(stagingRoot, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = staged.map(({ name, parentPath }) => join(parentPath, name).slice(stagingRoot.length));
  expect(paths.filter((path) => /session|primaryApiKey/.test(readFileSync(stagingRoot + path, "utf8")))).toEqual([
    expect.stringMatching(/^\/agent-config\/credentials\/\w+-mcp.json$/),
  ]);
});

test("the manifest lists missing credential files and sign-ins, without a secret in it or in the log", async () => {
  const { agentSettings, logged, manifest, read } = await stage(createTestHome(), {
    choose: (id) => !id.startsWith("claude:mcp:user:docs:internal:credential-file:"),
  });
  const { omittedCredentialRefs, reauthEntries, selectedItemIds, warnings } = manifest();
  expect(warnings).toEqual([]);
  expect(omittedCredentialRefs.map(({ label, reason, serverName }) => [serverName, label, reason])).toEqual([
    ["docs:internal", "env.KEY_FILE", "credential_file_not_selected"],
    ["local files", "env.GONE", "credential_file_not_found"],
  ]);
  expect(reauthEntries.map(({ id, serverUrl }) => [id, serverUrl])).toEqual([
    ["claude:mcp:project:notes:needs_reauth", "https://notes.example.com/sse"],
    ["claude:mcp:user:docs:internal:manual_repair", null],
    ["claude:mcp:user:tracker:needs_reauth", "https://tracker.example.com/mcp"],
    ["codex:mcp:local files:manual_repair", null],
    ["codex:mcp:search:needs_reauth", "https://search.example.com/mcp"],
  ]);
  expect(read("agent-config.json") + logged).not.toContain(TEST_SECRET);

  // The permission rules go into the project's settings, not to the machine.
  expect(selectedItemIds).not.toContain("claude:permissions");
  expect(agentSettings.map(({ content }) => JSON.parse(content))).toEqual([
    { permissions: { allow: ["Bash(npm test)"], deny: ["Read(.env)"] } },
  ]);
  expect(withImportedAgentSettings({ projectConfigurationInput: null, agentSettings })).toMatchObject({
    version: 1,
    agentSettings,
  });
  expect(withImportedAgentSettings({ projectConfigurationInput: null, agentSettings: [] })).toBeNull();
});

test("without selected settings, stages at most Claude Code's trust in the project folder", async () => {
  const home = createTestHome();
  const nothing = await stage(home, { choose: (id) => id === "claude:permissions" || id.includes("credential-file") });
  expect(nothing).toMatchObject({ includeAgentConfig: false, manifestPath: null, sizeBytes: 0, agentSettings: [{}] });
  expect(existsSync(nothing.stagingRoot)).toBe(false);

  const trust = await stage(home, { choose: () => false, claudeCode: true });
  expect(trust.manifest()).toMatchObject({ selectedItemIds: [], files: [], codex: { configPayloadPath: null } });
  expect(JSON.parse(trust.read("claude/state.json"))).toEqual({
    version: 1,
    sourcePath: null,
    root: {},
    project: { hasTrustDialogAccepted: true },
    mergeProjectIntoRemoteWorkdir: true,
  });
});

test("warns about settings that were deleted since the scan, and stages the rest", async () => {
  const home = createTestHome();
  const { manifest, stagingRoot } = await stage(home, {
    between: () => {
      for (const path of [".claude/commands", ".claude/settings.json", "dotfiles", "keys"]) {
        rmSync(join(home.homeDir, path), { recursive: true });
      }
      home.write({ ".claude.json": "{}", ".codex/config.toml": `token = ${TEST_SECRET}` });
    },
  });
  const { files, credentialFiles, parseWarnings, warnings } = manifest();
  expect(warnings.map(({ code, itemId }) => `${itemId} ${code}`)).toEqual([
    "claude:commands source_path_missing",
    "claude:agents symlink_target_missing",
    "claude:agents source_path_missing",
    "claude:mcp:user:tracker claude_mcp_source_missing",
    "claude:mcp:user:docs:internal claude_mcp_source_missing",
    "claude:mcp:user:database claude_mcp_source_missing",
    "claude:mcp:user:preview claude_mcp_source_missing",
    "claude:mcp:project:notes claude_mcp_source_missing",
    "codex:mcp:search codex_mcp_source_missing",
    "codex:mcp:local files codex_mcp_source_missing",
  ]);
  expect(parseWarnings).toEqual([`${home.homeDir}/.codex/config.toml: Invalid TOML at line 1, column 9.`]);
  for (const { payloadPath } of [...files, ...credentialFiles]) {
    expect(existsSync(join(stagingRoot, payloadPath))).toBe(true);
  }
});

test("copying a skill that links to the whole home folder doesn't loop", async () => {
  const home = createTestHome();
  symlinkSync(home.homeDir, join(home.homeDir, ".claude/skills/review/home"));
  const { manifest, stagingRoot } = await stage(home, {
    choose: (id) => id === "claude:skill:review",
    individualSkills: true,
  });
  const { files, warnings } = manifest();
  expect(files).toMatchObject([{ targetPath: "~/.claude/skills", operation: "merge_directory" }]);
  expect(existsSync(join(stagingRoot, files[0]!.payloadPath, "review/SKILL.md"))).toBe(true);
  expect(warnings.map(({ code }) => code)).toContain("symlink_cycle");
});
