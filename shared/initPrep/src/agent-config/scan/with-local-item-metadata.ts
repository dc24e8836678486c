import type {
  AgentConfigFileWarning,
  AgentConfigItem,
  AgentConfigItemSource,
  ClassifiedAgentConfigItem,
} from "../agent-config-item.ts";
import { statIfExists } from "./read-file-if-exists.ts";
import { walkAgentConfigFiles } from "./walk-agent-config-files.ts";

/** Adds the size of an item's files on this computer, and warnings about links among them. */
export async function withLocalItemMetadata(
  item: ClassifiedAgentConfigItem,
  source: AgentConfigItemSource,
): Promise<AgentConfigItem> {
  const fileWarnings: AgentConfigFileWarning[] = [];
  let sizeBytes = 0;
  if (source.kind === "claude_file" || source.kind === "codex_file") {
    const warn = (warning: AgentConfigFileWarning) => void fileWarnings.push(warning);
    for await (const entry of walkAgentConfigFiles({ sourcePath: item.path, onWarning: warn, onExternalLink: warn })) {
      if (!entry.stat.isDirectory()) sizeBytes += entry.stat.size;
    }
  } else {
    // An item that is only part of a file counts with the size of the whole file.
    sizeBytes = (await statIfExists(item.path))?.size ?? 0;
  }
  return { ...item, maskedSecret: buildMaskedSecret(item), sizeBytes, fileWarnings, source };
}

function buildMaskedSecret({ secretRefs }: ClassifiedAgentConfigItem): string | null {
  return secretRefs.map(({ label }) => `${label} ****`).join(", ") || null;
}
