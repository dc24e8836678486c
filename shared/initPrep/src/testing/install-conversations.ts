import { cpSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentThreadHistoryManifest } from "../conversations/staging/agent-thread-history-manifest.ts";

const FOLDERS = {
  codex_sessions: ".codex/sessions",
  codex_archived_sessions: ".codex/archived_sessions",
  claude_projects: ".claude/projects",
};

/** Does what a machine does with staged conversations: puts them into a home folder. Returns each file's new path. */
export function installConversations({ stagingRoot, homeDir }: { stagingRoot: string; homeDir: string }) {
  const manifest: AgentThreadHistoryManifest = JSON.parse(
    readFileSync(join(stagingRoot, "agent-thread-history/agent-thread-history.json"), "utf8"),
  );
  return manifest.threads.flatMap(({ files }) =>
    files.map(({ archivePath, installPath, installTarget, sha256 }) => {
      const path = join(homeDir, FOLDERS[installTarget], installPath);
      cpSync(join(stagingRoot, archivePath), path);
      return { path, sha256 };
    }),
  );
}
