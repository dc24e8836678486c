import type { AgentConfigItem, ClassifiedAgentConfigItem } from "../agent-config-item.ts";
import { scanAgentSkillItems } from "./scan-agent-skill-items.ts";
import { withLocalItemMetadata } from "./with-local-item-metadata.ts";

/** Measures and checks the items' files. Adds an item for each single skill if people may choose among them. */
export async function scanFileItems(
  items: readonly ClassifiedAgentConfigItem[],
  kind: "claude_file" | "codex_file",
  individualSkills: boolean,
): Promise<AgentConfigItem[]> {
  const scanned = items.map((item) => {
    const source = { kind, sourcePath: item.path };
    return individualSkills && item.category === "skill"
      ? scanAgentSkillItems({ item, source })
      : withLocalItemMetadata(item, source);
  });
  return (await Promise.all(scanned)).flat();
}
