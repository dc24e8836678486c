import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { mapInParallel } from "../../project/map-in-parallel.ts";
import type { AgentThreadItem } from "../agent-thread-history.ts";
import type { AgentThreadImportWarning } from "../agent-thread-import-warning.ts";
import { type Transcript, withTranscript } from "../transcripts/with-transcript.ts";
import type { ProjectThreadScope } from "./project-thread-scope.ts";

/** Shared by the steps of a scan for conversations. */
export interface ThreadScan {
  env: NodeJS.ProcessEnv;
  homeDir: string;
  projectScope: ProjectThreadScope | null;
  warnings: AgentThreadImportWarning[];
}

/** Looks into several files at a time. The conversations, and the warnings, come in the order of the files. */
export async function describeThreads(
  scan: ThreadScan,
  files: readonly string[],
  describe: (scan: ThreadScan, transcript: Transcript) => Promise<AgentThreadItem | null>,
): Promise<AgentThreadItem[]> {
  const found = await mapInParallel(files, async (file) => {
    const warnings: AgentThreadImportWarning[] = [];
    const item = await withTranscript(file, (transcript) => describe({ ...scan, warnings }, transcript));
    return { item, warnings };
  });
  for (const { warnings } of found) scan.warnings.push(...warnings);
  return found.flatMap(({ item }) => item ?? []);
}

/** Returns an agent's folder: the one that its environment variable names, or else the one in the home folder. */
export function resolveConfiguredRoot(configured: string | undefined, homeDir: string, name: string): string {
  return resolve(configured?.trim() || join(homeDir, name));
}

export function displayPathForHome(filePath: string, homeDir: string): string {
  const path = relative(resolve(homeDir), resolve(filePath));
  const shown = path.startsWith("..") || isAbsolute(path) ? resolve(filePath) : join("~", path);
  return shown.replaceAll(sep, "/");
}

/** Returns null for a time outside the range of `Date`: some file systems store any value. */
export function describeFileTime(timeMs: number): string | null {
  const time = new Date(Math.round(timeMs));
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}
