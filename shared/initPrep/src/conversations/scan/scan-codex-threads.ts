/*
 * Turns Codex transcripts, current and archived, into conversation items of one file each. The two
 * folders are scanned one after the other with a shared title resolver, while the files within a
 * folder are handled several at a time. A file passes the inspection, the thread id in its path
 * and the session metadata before its preview is read, so rejected files skip that work.
 */
import { stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { type AgentThreadItem, buildItemId } from "../agent-thread-history.ts";
import { readTranscriptPreview } from "../transcripts/read-transcript-preview.ts";
import type { Transcript } from "../transcripts/with-transcript.ts";
import { readCodexSessionMetadata } from "./codex-session-metadata.ts";
import {
  type CodexThreadTitleResolver,
  createCodexThreadTitleResolver,
  extractCodexThreadId,
} from "./codex-thread-titles.ts";
import { collectJsonlFilesRecursive } from "./collect-jsonl-files.ts";
import { classifyThreadScope } from "./project-thread-scope.ts";
import {
  describeFileTime,
  describeThreads,
  displayPathForHome,
  resolveConfiguredRoot,
  type ThreadScan,
} from "./thread-scan.ts";

/**
 * The order here is the order of the result: current sessions come before archived ones. `as
 * const` keeps the literal types, from which `TranscriptRoot` is derived.
 */
const TRANSCRIPT_ROOTS = [
  { folder: "sessions", sourceKind: "codex_session", installTarget: "codex_sessions", archived: false },
  {
    folder: "archived_sessions",
    sourceKind: "codex_archived_session",
    installTarget: "codex_archived_sessions",
    archived: true,
  },
] as const;

type TranscriptRoot = (typeof TRANSCRIPT_ROOTS)[number];

export async function scanCodexThreads(scan: ThreadScan): Promise<AgentThreadItem[]> {
  const codexDir = resolveConfiguredRoot(scan.env.CODEX_HOME, scan.homeDir, ".codex");
  const findTitle = await createCodexThreadTitleResolver(codexDir);
  let items: AgentThreadItem[] = [];
  // Taking the folders in turn also keeps their warnings in this order, since both append to
  // `scan.warnings`.
  for (const root of TRANSCRIPT_ROOTS) {
    const files = await collectJsonlFilesRecursive(join(codexDir, root.folder), scan.warnings);
    const found = await describeThreads(scan, files, (fileScan, transcript) =>
      describeCodexThread(fileScan, { codexDir, findTitle, root, transcript }),
    );
    items = items.concat(found);
  }
  return items;
}

/** Returns null for transcripts that aren't a person's conversation, can't be inspected, or have no thread id. */
async function describeCodexThread(
  { homeDir, projectScope, warnings }: ThreadScan,
  {
    codexDir,
    findTitle,
    root: { folder, ...kind },
    transcript,
  }: { codexDir: string; findTitle: CodexThreadTitleResolver; root: TranscriptRoot; transcript: Transcript },
): Promise<AgentThreadItem | null> {
  const localPath = transcript.filePath;
  const info = await stat(localPath).catch(() => null);
  if (!info?.isFile()) {
    // This list belongs to one file. `describeThreads` moves it to the scan's own list later.
    warnings.push({
      code: "codex_thread_stat_failed",
      message: "Could not inspect a Codex transcript file.",
      details: { path: localPath },
    });
    return null;
  }
  // Both paths use "/" on every platform. In the folder `sessions`, a file `2025/a.jsonl` has that
  // as its `installPath` and `sessions/2025/a.jsonl` as its `sourcePath`.
  const installPath = relative(join(codexDir, folder), localPath).replaceAll(sep, "/");
  const sourcePath = `${folder}/${installPath}`;
  // The id comes from the path alone, so a transcript without one is skipped before its content is
  // read.
  const backendThreadId = extractCodexThreadId(installPath);
  if (!backendThreadId) {
    warnings.push({
      code: "codex_thread_id_missing",
      message: "Skipped a Codex transcript because its path does not include a thread id.",
      details: { sourcePath },
    });
    return null;
  }
  const { isUserFacingSession, parseError, threadCwd } = await readCodexSessionMetadata(transcript);
  // No warning here, because leaving out such a session is an ordinary result. A metadata error
  // alone doesn't drop the conversation: it becomes the item's own `warning`.
  if (!isUserFacingSession) return null;

  // Without `includeTail`, titles come from the transcript's first part only. They count just when
  // `findTitle` knows none for the thread.
  const { title, firstUserMessage, firstAssistantMessage } = await readTranscriptPreview(transcript);
  // `kind` is the root without its `folder`, which only the paths need.
  const { archived, installTarget, sourceKind } = kind;
  return {
    id: buildItemId({ backend: "codex", sourceKind, backendThreadId }, sourcePath),
    backend: "codex",
    sourceKind,
    installTarget,
    backendThreadId,
    title: findTitle(backendThreadId) ?? title ?? firstUserMessage,
    firstUserMessage,
    firstAssistantMessage,
    sourcePath: displayPathForHome(join(codexDir, sourcePath), homeDir),
    scope: await classifyThreadScope(threadCwd, projectScope),
    installPath,
    localFiles: [{ localPath, installTarget, installPath, sourcePath, sizeBytes: info.size }],
    lastUpdatedAt: describeFileTime(info.mtimeMs),
    defaultSelected: false,
    archived,
    fileCount: 1,
    sizeBytes: info.size,
    warning: parseError
      ? {
          code: "codex_metadata_parse_failed",
          message: "Codex session metadata could not be fully parsed.",
          details: { sourcePath, error: parseError },
        }
      : null,
  };
}
