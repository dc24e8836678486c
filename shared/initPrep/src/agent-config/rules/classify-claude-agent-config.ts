import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { ClassifiedAgentConfigItem } from "../agent-config-item.ts";
import { classifyMcpServerPortability } from "./classify-mcp-server-portability.ts";
import { normalizeLocalRepoRootCandidates } from "./claude-paths.ts";
import { collectMcpSecretRefs } from "./mcp-secret-refs.ts";

type Scope = "user" | "project";

/** The MCP servers in Claude Code's state file: the person's own, then those of the project. */
export function classifyClaudeAgentConfig({
  localState,
  localRepoRoot,
}: {
  localState: Readonly<JsonRecord> | null;
  localRepoRoot: string | null;
}): ClassifiedAgentConfigItem[] {
  if (!localState) return [];
  return [
    ...classifyClaudeMcpServers({ mcpServers: readRecord(localState.mcpServers), scope: "user" }),
    ...classifyClaudeMcpServers({ mcpServers: readClaudeProjectServers(localState, localRepoRoot), scope: "project" }),
  ];
}

/**
 * Returns the project's MCP servers, from its first entry in the state file that has `mcpServers`: other entries may
 * hold only traces of an earlier visit.
 */
export function readClaudeProjectServers(localState: Readonly<JsonRecord>, localRepoRoot: string | null): JsonRecord {
  const entries = listClaudeProjectEntries(localState, localRepoRoot);
  return readRecord(entries.find(({ mcpServers }) => isRecord(mcpServers))?.mcpServers);
}

/** The state file's entries for the project: it may have one for each spelling of the folder's path. */
export function listClaudeProjectEntries(localState: Readonly<JsonRecord>, localRepoRoot: string | null): JsonRecord[] {
  const projects = readRecord(localState.projects);
  return normalizeLocalRepoRootCandidates(localRepoRoot ?? "")
    .map((root) => projects[root])
    .filter(isRecord);
}

function classifyClaudeMcpServers({
  mcpServers,
  scope,
}: {
  mcpServers: Readonly<JsonRecord>;
  scope: Scope;
}): ClassifiedAgentConfigItem[] {
  return Object.entries(mcpServers).flatMap(([name, server]) =>
    isRecord(server)
      ? {
          id: `claude:mcp:${scope}:${name}`,
          agent: "claude" as const,
          category: "mcp_server" as const,
          label: name,
          path: scope === "user" ? "~/.claude.json" : "~/.claude.json projects",
          parentItemId: null,
          secretRefs: collectMcpSecretRefs(server),
          ...classifyMcpServerPortability(server),
        }
      : [],
  );
}
