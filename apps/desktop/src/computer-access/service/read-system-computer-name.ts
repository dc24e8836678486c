import { hostname } from "node:os";
import { runProgram } from "@orvane/forgebay-core/run-program";

const SCUTIL_TIMEOUT_MS = 5_000;

/** The name that the person gave the computer, which on macOS is not the one that networks use. */
export async function readSystemComputerName(platform: NodeJS.Platform): Promise<string> {
  if (platform !== "darwin") return hostname();
  const { stdout } = await runProgram("scutil", ["--get", "ComputerName"], { timeoutMs: SCUTIL_TIMEOUT_MS });
  return stdout.trim();
}
