/*
 * Fills a temporary home folder with generated transcripts, half Codex and half Claude, and
 * compares the client's scan of it with `head` reading the start of the same files. The files are
 * written once, before the turns begin, so both sides meet the same set in each run.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { scanDesktopAgentThreadImportHistory } from "../../shared/initPrep/src/conversations/scan-desktop-agent-thread-import-history.ts";
import { buildClaudeTranscript, buildCodexTranscript } from "../../shared/initPrep/src/testing/build-transcripts.ts";
import { compareInTurns, type TurnsComparison } from "./compare-in-turns.ts";

const RUNS = 5;
const CONVERSATIONS = 2_000;
const CONVERSATION_BYTES = 512 * 1024;
/** As much as the client reads of most. */
const HEAD_BYTES = 96 * 1024;

/** Listing the conversations of a home folder beside reading their heads, in turns. */
export async function measureConversations(): Promise<TurnsComparison> {
  const homeDir = mkdtempSync(join(tmpdir(), "bench-"));
  try {
    // 2,000 files of 512 KiB each ask for 1,000 MiB of disk space. The paths are kept because
    // `head` needs them as arguments, while the client has to find the files itself.
    const files = Array.from({ length: CONVERSATIONS }, (_, index) => writeConversation(homeDir, index));
    return await compareInTurns(
      RUNS,
      () => listConversations(homeDir),
      async () => {
        const child = spawn("head", ["-c", String(HEAD_BYTES), ...files], { stdio: ["ignore", "ignore", "inherit"] });
        await once(child, "close");
      },
    );
  } finally {
    rmSync(homeDir, { recursive: true, force: true });
  }
}

function writeConversation(homeDir: string, index: number): string {
  const id = randomUUID();
  const transcript = {
    id,
    cwd: homeDir,
    prompt: `Question ${index}`,
    answer: "Answer",
    sizeBytes: CONVERSATION_BYTES,
  };
  const isCodex = index % 2 === 0;
  // Spreads the files over several folders. Index 30 is even and goes to Codex day 30 % 28 + 1 =
  // 3; index 31 goes to Claude project 31.
  const folder = isCodex ? `.codex/sessions/2026/01/${(index % 28) + 1}` : `.claude/projects/${index % 50}`;
  const path = join(homeDir, folder, `${id}.jsonl`);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, isCodex ? buildCodexTranscript(transcript) : buildClaudeTranscript(transcript));
  return path;
}

async function listConversations(homeDir: string): Promise<void> {
  // The empty `env` keeps this process's own variables out of the scan, which gets only the
  // temporary home.
  const { agentThreadHistory } = await scanDesktopAgentThreadImportHistory({ env: {}, homeDir, log: () => {} });
  // A scan that misses files would look fast, so any other count fails the run.
  if (agentThreadHistory.itemCount !== CONVERSATIONS) throw new Error(`Listed ${agentThreadHistory.itemCount}.`);
}
