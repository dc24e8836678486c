/*
 * Turns the Claude transcripts below `projects` into conversation items, where one item can hold
 * several files. `collectJsonlFilesRecursive` finds the candidates, `describeThreads` opens them
 * several at a time, and the plan built from a transcript names the files that belong to its
 * conversation. A candidate without a plan, or without a file that can be inspected, yields null
 * and drops out of the result.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { type AgentThreadItem, type AgentThreadLocalFile, buildItemId } from "../agent-thread-history.ts";
import { readTranscriptPreview } from "../transcripts/read-transcript-preview.ts";
import type { Transcript } from "../transcripts/with-transcript.ts";
import {
  buildClaudeTranscriptPlanFromParentFilePath,
  type ClaudeTranscriptPlan,
  readClaudeThreadCwd,
} from "./claude-transcript-plan.ts";
import { collectJsonlFilesRecursive } from "./collect-jsonl-files.ts";
import { classifyThreadScope } from "./project-thread-scope.ts";
import {
  describeFileTime,
  describeThreads,
  displayPathForHome,
  resolveConfiguredRoot,
  type ThreadScan,
} from "./thread-scan.ts";

const sourceKind = "claude_parent";
const installTarget = "claude_projects";

export async function scanClaudeThreads(scan: ThreadScan): Promise<AgentThreadItem[]> {
  const projectsDir = join(resolveConfiguredRoot(scan.env.CLAUDE_CONFIG_DIR, scan.homeDir, ".claude"), "projects");
  const files = await collectJsonlFilesRecursive(projectsDir, scan.warnings);
  // Warnings belong in `fileScan`, not in `scan`: each file gets its own list, and
  // `describeThreads` joins the lists in file order once all are done.
  return describeThreads(scan, files, async (fileScan, transcript) => {
    const plan = await buildClaudeTranscriptPlanFromParentFilePath(transcript, projectsDir, fileScan.warnings);
    return plan && describeClaudeThread(fileScan, plan, transcript);
  });
}

async function describeClaudeThread(
  { homeDir, projectScope, warnings }: ThreadScan,
  { parentFilePath, parentSessionPath, sources, threadId: backendThreadId }: ClaudeTranscriptPlan,
  transcript: Transcript,
): Promise<AgentThreadItem | null> {
  const localFiles: AgentThreadLocalFile[] = [];
  // Zero stands for no time yet, so files dated 1970 or earlier leave `lastUpdatedAt` null.
  let updatedMs = 0;
  for (const { filePath: localPath, installPath, sessionPath } of sources) {
    const info = await stat(localPath).catch(() => null);
    if (!info?.isFile()) {
      warnings.push({
        code: "claude_thread_stat_failed",
        message: "Could not inspect a Claude transcript file.",
        details: { sessionPath },
      });
      // One lost file costs a warning, not the conversation. The totals below count only the files
      // that remain.
      continue;
    }
    const sourcePath = `projects/${sessionPath}`;
    localFiles.push({ localPath, installTarget, installPath, sourcePath, sizeBytes: info.size });
    // The newest file dates the whole conversation: times of 1000 and 3000 give 3000, whichever
    // comes first.
    updatedMs = Math.max(updatedMs, info.mtimeMs);
  }
  if (localFiles.length === 0) return null;

  // With the tail included, a title written late in a long transcript replaces the one from its
  // start. If neither exists, the latest prompt and then the first message stand in, and all three
  // may be null.
  const preview = await readTranscriptPreview(transcript, { includeTail: true });
  const { title, latestPromptTitle, firstUserMessage, firstAssistantMessage } = preview;
  return {
    id: buildItemId({ backend: "claude", sourceKind, backendThreadId }, parentSessionPath),
    backend: "claude",
    sourceKind,
    installTarget,
    backendThreadId,
    title: title ?? latestPromptTitle ?? firstUserMessage,
    firstUserMessage,
    firstAssistantMessage,
    sourcePath: displayPathForHome(parentFilePath, homeDir),
    scope: await classifyThreadScope(await readClaudeThreadCwd(transcript), projectScope),
    installPath: parentSessionPath,
    localFiles,
    lastUpdatedAt: updatedMs > 0 ? describeFileTime(updatedMs) : null,
    defaultSelected: false,
    archived: false,
    fileCount: localFiles.length,
    sizeBytes: localFiles.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
    warning: null,
  };
}
