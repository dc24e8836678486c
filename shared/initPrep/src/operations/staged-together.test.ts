import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createAgentConfigPayloads } from "../agent-config/create-agent-config-payloads.ts";
import { scanDesktopAgentConfig } from "../agent-config/scan-desktop-agent-config.ts";
import { createAggregateRepoPayloadState } from "../bundle/aggregate-repo-payload-state.ts";
import { type BundleByteCategories, buildDesktopInitBundleInventory } from "../bundle/bundle-inventory.ts";
import { createAgentThreadHistoryPayloads } from "../conversations/create-agent-thread-history-payloads.ts";
import { scanDesktopAgentThreadImportHistory } from "../conversations/scan-desktop-agent-thread-import-history.ts";
import { buildSelectedDesktopGitSigningDecision } from "../git-access/git-signing-decision.ts";
import {
  type GitSigningPayloadManifest,
  stageDesktopGitSigningPayload,
} from "../git-access/stage-git-signing-payload.ts";
import { createSigningProject } from "../testing/create-signing-project.ts";
import { createTestHome, TEST_SECRET } from "../testing/create-test-home.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { installAgentConfig } from "../testing/install-agent-config.ts";
import { installConversations } from "../testing/install-conversations.ts";

test("a machine takes settings, conversations and keys from one bundle", async () => {
  const logs = (["info", "log"] as const).map((level) => vi.spyOn(console, level).mockImplementation(() => {}));
  const { homeDir, projectRoot } = createTestHome();
  const signer = createSigningProject();
  signer.addOpenPgpKey("Mira <mira@example.com>");
  signer.addRepo("a", { "commit.gpgsign": "true" });
  const { root: stagingRoot } = createTestProject();

  const { agentConfig, agentConfigSelection } = await scanDesktopAgentConfig({
    ...{ env: {}, homeDir, localRepoRoot: projectRoot },
  });
  const config = await createAgentConfigPayloads({
    ...{ agentConfig, agentConfigSelection, localRepoRoot: projectRoot, stagingRoot },
    selectedAgents: { codex: true, claudeCode: true },
  });
  const { agentThreadHistory } = await scanDesktopAgentThreadImportHistory({ env: {}, homeDir });
  const threads = await createAgentThreadHistoryPayloads({
    agentThreadHistory,
    agentThreadHistorySelection: Object.fromEntries(agentThreadHistory.items.map(({ id }) => [id, true])),
    stagingRoot,
  });
  const context = { accountScope: { accountKey: "a".repeat(64) }, env: signer.env, homeDir: signer.homeDir };
  const gitSigningSetup = await buildSelectedDesktopGitSigningDecision({
    ...context,
    ...{ copyConfirmed: false, mode: "create", previousDecision: null, projectLayout: signer.layout },
  });
  const signing = await stageDesktopGitSigningPayload({ ...context, gitSigningSetup, stagingRoot });
  expect(readdirSync(stagingRoot).sort()).toEqual(["agent-config", "agent-thread-history", "git-access"]);

  const { categories } = buildDesktopInitBundleInventory({
    ...{ agentConfig: config, agentThreadHistory: threads, ...nothingElse },
    // No measured sizes, so that each category's total is the sum of the files that its builder reported.
    categories: {} as BundleByteCategories,
  });
  const listed = categories.filter(({ totalFileCount }) => totalFileCount > 0);
  expect(listed.map(({ category, totalSizeBytes }) => [category, totalSizeBytes])).toEqual([
    ["agent_config", config.sizeBytes],
    ["agent_thread_history", threads.sizeBytes - statSync(threads.manifestPath!).size],
  ]);
  const manifests = [config.manifestPath!, threads.manifestPath!, join(stagingRoot, signing!.payloadManifestPath!)];
  const told = JSON.stringify([
    categories,
    logs.map(({ mock }) => mock.calls),
    manifests.map((path) => readFileSync(path, "utf8")),
  ]);
  expect(told).not.toMatch(new RegExp(`${TEST_SECRET}|PRIVATE KEY`));

  // From here on, the machine has to do without this computer's files.
  for (const name of readdirSync(homeDir)) rmSync(join(homeDir, name), { recursive: true });
  signer.run("gpgconf", "--kill", "gpg-agent");
  const machine = join(signer.homeDir, "m");
  mkdirSync(machine);
  installAgentConfig({ stagingRoot, homeDir: machine, workdir: "/home/box/app" });
  for (const { path, sha256 } of installConversations({ stagingRoot, homeDir: machine })) {
    expect(createHash("sha256").update(readFileSync(path)).digest("hex")).toBe(sha256);
  }
  const found = await scanDesktopAgentConfig({ env: {}, homeDir: machine, localRepoRoot: "/home/box/app" });
  expect(found.agentConfig).toMatchObject({ parseWarnings: [], items: expect.arrayContaining([expect.anything()]) });

  signer.run("tar", "-xpzf", join(stagingRoot, signing!.payloadArchivePath!), "-C", machine);
  const { profiles }: GitSigningPayloadManifest = JSON.parse(readFileSync(join(machine, "manifest.json"), "utf8"));
  const { archivePaths, signingKey } = profiles[0]!;
  const sign = `GNUPGHOME=${join(machine, archivePaths[0]!)} git -c user.signingkey=${signingKey}`;
  const repo = join(signer.root, "a");
  signer.run("sh", "-c", `cd ${repo} && ${sign} commit -q --allow-empty -m Signed && ${sign} verify-commit HEAD`);
});

const nothing = { inventoryAccumulator: null, inventoryLeaves: [] };
const nothingElse = {
  database: nothing,
  globalGitConfigBytes: 0,
  setupArtifacts: nothing,
  repoPayloads: createAggregateRepoPayloadState(),
};
