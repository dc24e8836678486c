/*
 * Measures how long the client takes to list 2,000 stored conversations of 512 KiB each, beside
 * `head`, which reads the first 96 KiB of the same files. The transcripts are written once into a
 * temporary home folder, half of them Codex's and half Claude's. The aim is a fixed time, so the
 * time of `head` only shows what the reading alone costs.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { scanDesktopAgentThreadImportHistory } from "../../../shared/initPrep/src/conversations/scan-desktop-agent-thread-import-history.ts";
import { buildClaudeTranscript, buildCodexTranscript } from "../../../shared/initPrep/src/testing/build-transcripts.ts";
import { compareWork } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const RUNS = 5;
const CONVERSATIONS = 2_000;
const CONVERSATION_BYTES = 512 * 1024;
/** The client reads this much of most conversations. */
const HEAD_BYTES = 96 * 1024;

export const conversations: Figure = {
  name: "Listing 2,000 conversations (1 GB)",
  peer: "head -c",
  aim: { ms: 5_000 },
  async measure() {
    await using home = await mkdtempDisposable(join(tmpdir(), "bench-"));
    const files = Array.from({ length: CONVERSATIONS }, (_, index) => writeConversation(home.path, index));
    return await compareWork(
      RUNS,
      () => listConversations(home.path),
      async () => {
        const child = spawn("head", ["-c", String(HEAD_BYTES), ...files], { stdio: ["ignore", "ignore", "inherit"] });
        await once(child, "close");
      },
    );
  },
};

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
  // Spreads the files over several folders: index 30 is a Codex transcript in the day folder 3,
  // since 30 % 28 + 1 is 3, and index 31 is a Claude transcript in project folder 31.
  const folder = isCodex ? `.codex/sessions/2026/01/${(index % 28) + 1}` : `.claude/projects/${index % 50}`;
  const path = join(homeDir, folder, `${id}.jsonl`);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, isCodex ? buildCodexTranscript(transcript) : buildClaudeTranscript(transcript));
  return path;
}

async function listConversations(homeDir: string): Promise<void> {
  // The empty `env` keeps the variables of this process out of the scan.
  const { agentThreadHistory } = await scanDesktopAgentThreadImportHistory({ env: {}, homeDir, log: () => {} });
  // A scan that skips files would look fast, so any other count fails the run.
  if (agentThreadHistory.itemCount !== CONVERSATIONS) throw new Error(`Listed ${agentThreadHistory.itemCount}.`);
}
