import { join } from "node:path";
import type { AgentConfigItem } from "../agent-config-item.ts";
import { classifyCodexAgentConfig, extractCodexImportConfig, parseCodexConfigToml } from "../rules/codex-config.ts";
import { buildCodexPortableFileItems } from "../rules/portable-file-items.ts";
import { readFileIfExists, statIfExists } from "./read-file-if-exists.ts";
import { scanFileItems } from "./scan-file-items.ts";
import { withLocalItemMetadata } from "./with-local-item-metadata.ts";

export async function scanCodexAgentConfig({
  homeDir,
  individualSkills,
}: {
  homeDir: string;
  individualSkills: boolean;
}): Promise<{ items: AgentConfigItem[]; parseWarnings: string[]; sources: { configPath: string | null } }> {
  const [configPath, agentsMdPath, skillsPath] = ["config.toml", "AGENTS.md", "skills"].map((name) =>
    join(homeDir, ".codex", name),
  ) as [string, string, string];

  const content = await readFileIfExists(configPath);
  const { data, parseWarnings } = parseCodexConfigToml(content?.toString("utf8") ?? null, configPath);
  const files = buildCodexPortableFileItems({
    agentsMdPath: (await statIfExists(agentsMdPath))?.isFile() ? agentsMdPath : null,
    skillsPath: (await statIfExists(skillsPath))?.isDirectory() ? skillsPath : null,
  });
  const parts = classifyCodexAgentConfig({ config: extractCodexImportConfig(data) }).map((item) =>
    withLocalItemMetadata({ ...item, path: configPath }, { kind: "codex_config", sourcePath: configPath }),
  );
  return {
    items: [...(await scanFileItems(files, "codex_file", individualSkills)), ...(await Promise.all(parts))],
    parseWarnings,
    sources: { configPath: content && configPath },
  };
}
