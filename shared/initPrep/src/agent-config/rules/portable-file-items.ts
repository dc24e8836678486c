import type { ClassifiedAgentConfigItem } from "../agent-config-item.ts";

type FileItem = Pick<ClassifiedAgentConfigItem, "id" | "category" | "label">;

/** A path is null if the file or folder doesn't exist. */
type Paths<Name extends string> = Record<Name, string | null>;

export function buildClaudePortableFileItems({
  claudeMdPath,
  settingsPath,
  skillsPath,
  commandsPath,
  agentsPath,
}: Paths<"claudeMdPath" | "settingsPath" | "skillsPath" | "commandsPath" | "agentsPath">): ClassifiedAgentConfigItem[] {
  return buildItems("claude", "Portable Claude configuration.", [
    [{ id: "claude:memory:CLAUDE.md", category: "memory_file", label: "CLAUDE.md" }, claudeMdPath],
    [{ id: "claude:settings", category: "settings", label: "Claude settings" }, settingsPath],
    [{ id: "claude:skills", category: "skill", label: "Claude skills" }, skillsPath],
    [{ id: "claude:commands", category: "command", label: "Claude commands" }, commandsPath],
    [{ id: "claude:agents", category: "subagent", label: "Claude subagents" }, agentsPath],
  ]);
}

export function buildCodexPortableFileItems({
  agentsMdPath,
  skillsPath,
}: Paths<"agentsMdPath" | "skillsPath">): ClassifiedAgentConfigItem[] {
  return buildItems("codex", "Portable Codex configuration.", [
    [{ id: "codex:memory:AGENTS.md", category: "memory_file", label: "AGENTS.md" }, agentsMdPath],
    [{ id: "codex:skills", category: "skill", label: "Codex skills" }, skillsPath],
  ]);
}

function buildItems(
  agent: ClassifiedAgentConfigItem["agent"],
  reason: string,
  files: readonly [FileItem, string | null][],
): ClassifiedAgentConfigItem[] {
  return files.flatMap(([item, path]) =>
    path === null
      ? []
      : {
          ...item,
          agent,
          path,
          portability: "portable" as const,
          defaultSelected: true,
          reason,
          parentItemId: null,
          secretRefs: [],
        },
  );
}
