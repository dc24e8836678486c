import type { CapturedCommandResult } from "../../managed-codex/run-command-captured.ts";
import { buildManagedCodexStatusArgs } from "../../managed-codex/sign-in-commands.ts";
import { type ManagedCodexCli, runManagedCodex } from "./run-managed-codex.ts";

export interface ManagedCodexLoginStatus {
  state: "healthy" | "missing" | "invalid";
  /** What the CLI printed, or a default text if it printed nothing. */
  detail: string;
}

export async function readManagedCodexLoginStatus(cli: ManagedCodexCli): Promise<ManagedCodexLoginStatus> {
  return classifyManagedCodexLoginStatus(await runManagedCodex(cli, buildManagedCodexStatusArgs()));
}

export function classifyManagedCodexLoginStatus({
  code,
  stderr,
  stdout,
}: CapturedCommandResult): ManagedCodexLoginStatus {
  const detail = (stderr || stdout).trim();
  if (code === 0) return { state: "healthy", detail: detail || "Logged in" };
  if (detail.toLowerCase().includes("not logged in")) return { state: "missing", detail };
  return { state: "invalid", detail: detail || "Codex auth is invalid." };
}
