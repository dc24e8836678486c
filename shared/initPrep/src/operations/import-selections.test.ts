import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { resolveDesktopInitLocalPrepStatePath } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test, vi } from "vitest";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createTestHome, TEST_SECRET } from "../testing/create-test-home.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/** A client whose user works with both agents, before the start of a project. */
function createClient() {
  const { homeDir, projectRoot, write } = createTestHome();
  execFileSync("git", ["init", "--quiet", projectRoot]);
  const messages: unknown[] = [];
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { PATH: process.env.PATH },
    homeDir,
    individualAgentSkills: true,
    ...createTestScans(),
    onEvent: ({ currentMessage }) => messages.push(currentMessage),
  });
  const repo = { repoRoot: projectRoot, projectId: "app-1", alias: "app" };
  const statePath = resolveDesktopInitLocalPrepStatePath({ accountScope: null, homeDir, projectId: repo.projectId });
  const changeState = (fields: object) =>
    writeFileSync(statePath, JSON.stringify({ ...JSON.parse(readFileSync(statePath, "utf8")), ...fields }));
  return { changeState, homeDir, messages, repo, service, write };
}

const listSelected = (selection: unknown) =>
  Object.entries(selection as Record<string, boolean>).flatMap(([id, isSelected]) => (isSelected ? [id] : []));

test("people choose among the agent settings and conversations found here, and the choice is kept", async () => {
  const { messages, repo, service } = createClient();
  const started = await service.runLocalPrep({ repo });
  expect(started.currentMessage).toBe("Review the setup plan before provisioning.");
  expect(messages).toContain("Scanning local agent configuration.");
  expect(started.agentConfig).toMatchObject({ itemCount: expect.any(Number), parseWarnings: [] });
  expect(started.agentThreadHistory).toMatchObject({ itemCount: 3, selectedItemCount: 0, scanWarnings: [] });
  expect(JSON.stringify(started)).not.toContain(TEST_SECRET);

  const skills = { "claude:skills": true, "claude:skill:review": true, gone: true };
  const chosen = await service.setAgentConfigSelection({ repo, selection: skills });
  expect(listSelected(chosen.agentConfigSelection)).toEqual(["claude:skills"]);
  expect(chosen).toMatchObject({ currentMessage: "Agent config import selection was updated." });

  const [thread] = Object.keys(started.agentThreadHistorySelection as object);
  const complete = await service.setAgentThreadImportSelection({ repo, selection: { [thread!]: true, gone: true } });
  expect(listSelected(complete.agentThreadHistorySelection)).toEqual([thread]);
  expect(complete.agentConfigSelection).toEqual(chosen.agentConfigSelection);
  expect(await service.getSnapshot({ repo })).toEqual(complete);
});

test("a skipped scan that runs later adds what is new, and keeps the person's choice", async () => {
  const { repo, service, write } = createClient();
  await service.initializeLocalPrep({ repo });
  const first = await service.skipLocalPrepScans({ repo });
  const selection = { ...(first.agentConfigSelection as object), "claude:settings": false, "claude:hooks": true };
  await service.setAgentConfigSelection({ repo, selection });

  write({ ".claude.json": '{"mcpServers": {"new": {"url": "https://new.example.com"}}}' });
  const again = await service.runLocalPrepScans({ repo, scanCategories: ["databases"] });
  expect(again.agentConfigSelection).toMatchObject({
    "claude:settings": false,
    "claude:hooks": true,
    "claude:memory:CLAUDE.md": true,
    "claude:mcp:user:new": true,
  });
  expect(again.agentConfigSelection).not.toHaveProperty(["claude:mcp:user:tracker"]);
});

test("a new choice drops the prepared bundle, and is refused once the service has taken it over", async () => {
  const { changeState, homeDir, repo, service } = createClient();
  await service.runLocalPrep({ repo });
  const [stagingRoot, tarPath] = [join(homeDir, "staging"), join(homeDir, "bundle.tar.gz")];
  const prepare = (status: string) => {
    mkdirSync(join(stagingRoot, "files"), { recursive: true });
    writeFileSync(tarPath, "");
    changeState({ phase: "bundle_prepared", bundle: { stagingRoot, tarPath }, upload: { status } });
  };
  const isThere = () => [stagingRoot, tarPath].map(existsSync);
  const choices: [label: string, choose: () => Promise<DesktopLocalPrepSnapshot>][] = [
    ["agent config selection", () => service.setAgentConfigSelection({ repo, agentConfigSelection: {} })],
    ["agent thread import selection", () => service.setAgentThreadImportSelection({ repo, selection: {} })],
    ["Git signing setup", () => service.setGitSigningSetup({ repo, mode: "skip" })],
  ];
  for (const [label, choose] of choices) {
    prepare("committed");
    await expect(choose()).rejects.toThrow(`Cannot change ${label} after upload is committed.`);
    expect(isThere()).toEqual([true, true]);
    prepare("uploaded");
    expect(await choose()).toMatchObject({
      phase: "awaiting_setup_review",
      bundle: null,
      upload: { status: "not_started" },
    });
    expect(isThere()).toEqual([false, false]);
  }
  await expect(service.setAgentConfigSelection({ repo, selection: [] })).rejects.toThrow("selection is required");
  changeState({ agentConfig: null });
  await expect(service.setAgentConfigSelection({ repo, selection: {} })).rejects.toThrow("Run local setup scans");
});

test("a project can be given up while this computer is searched", async () => {
  const { homeDir, messages, repo, service } = createClient();
  // Skills that link to each other: following every path through them would take practically for ever.
  const skills = Array.from({ length: 12 }, (_, index) => join(homeDir, `.claude/skills/${index}`));
  for (const skill of skills) mkdirSync(skill);
  for (const skill of skills) {
    for (const other of skills) symlinkSync(other, join(skill, basename(other)));
  }
  const started = service.runLocalPrep({ repo });
  await vi.waitFor(() => expect(messages).toContain("Scanning local agent configuration."));
  expect(await service.destroyLocalState({ repo })).toMatchObject({ phase: "destroyed" });
  expect(await started).toMatchObject({ phase: "destroyed" });
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "project_selection" });
});

test("unreadable settings cause a warning until a scan can read them", async () => {
  const { homeDir, repo, service, write } = createClient();
  execFileSync("rm", [join(homeDir, ".claude.json")]);
  mkdirSync(join(homeDir, ".claude.json"));
  const warning = { code: "desktop_agent_config_scan_failed", details: { error: expect.stringContaining("EISDIR") } };
  expect(await service.runLocalPrep({ repo })).toMatchObject({
    phase: "awaiting_setup_review",
    agentConfig: { itemCount: 0 },
    warnings: [warning],
  });
  execFileSync("rmdir", [join(homeDir, ".claude.json")]);
  write({ ".claude.json": "{}" });
  expect(await service.runLocalPrepScans({ repo })).toMatchObject({ warnings: [] });
});
