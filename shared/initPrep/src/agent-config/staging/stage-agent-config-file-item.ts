import { basename, join } from "node:path";
import { safeName } from "../../bundle/safe-name.ts";
import { type AgentConfigItem, getSourcePath } from "../agent-config-item.ts";
import { isMissing } from "../scan/read-file-if-exists.ts";
import { addStagingWarning } from "./agent-config-manifest.ts";
import type { AgentConfigStaging } from "./agent-config-staging.ts";
import { copyAgentConfigPath } from "./copy-agent-config-path.ts";

/** Where items go on the machine, by item id. A single skill goes into its agent's skills folder. */
const AGENT_CONFIG_FILE_TARGETS = new Map([
  ["claude:memory:CLAUDE.md", "~/.claude/CLAUDE.md"],
  ["claude:skills", "~/.claude/skills"],
  ["claude:commands", "~/.claude/commands"],
  ["claude:agents", "~/.claude/agents"],
  ["codex:memory:AGENTS.md", "~/.codex/AGENTS.md"],
  ["codex:skills", "~/.codex/skills"],
]);

const DIRECTORY_CATEGORIES: readonly string[] = ["skill", "command", "subagent"];

/** Copies an item that is a file or a folder. */
export async function stageAgentConfigFileItem(staging: AgentConfigStaging, item: AgentConfigItem): Promise<void> {
  const { inventoryAccumulator, manifest, stagingRoot } = staging;
  const { agent, category, id: itemId, label, source } = item;
  const targetPath = AGENT_CONFIG_FILE_TARGETS.get(source.kind === "agent_skill" ? `${agent}:skills` : itemId);
  if (!targetPath) return addStagingWarning(manifest, itemId, "unsupported_file_item");
  const sourcePath = getSourcePath(item);
  if (!sourcePath) return addStagingWarning(manifest, itemId, "missing_source_path");

  const isSingleSkill = source.kind === "agent_skill";
  const payloadPath = `agent-config/files/${safeName(itemId)}/${isSingleSkill ? "skills" : safeName(basename(sourcePath))}`;
  const copied = await copyAgentConfigPath({
    sourcePath,
    destinationPath: join(stagingRoot, payloadPath, isSingleSkill ? source.relativePath : ""),
    inventoryAccumulator,
    inventoryDisplayPath: `${agent}/${label}`,
    inventoryKind: "file",
    onWarning: (warning) => manifest.warnings.push({ itemId, ...warning }),
  }).catch((error: unknown) => {
    if (isMissing(error)) return false;
    throw error;
  });
  if (!copied) return addStagingWarning(manifest, itemId, "source_path_missing");

  const operation = DIRECTORY_CATEGORIES.includes(category) ? "merge_directory" : "write_file";
  manifest.files.push({ itemId, agent, category, label, sourcePath, payloadPath, targetPath, operation });
}
