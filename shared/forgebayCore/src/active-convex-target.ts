/*
 * Reads and checks the JSON file that names a repository's preview deployment. Reading, parsing
 * and checking follow one another, and the first failure rejects the promise. Only a file that
 * doesn't exist counts as no target, so a damaged or unsupported one can't pass for a missing one.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, readText } from "./read-value.ts";

/** The preview deployment that a development repository works against. */
export interface ForgebayAccountActiveConvexTarget {
  mode: "preview";
  deploymentName: string;
}

/** The repository's target, or null when it names none. */
export function readForgebayAccountActiveConvexTarget({
  repoRoot,
}: {
  repoRoot: string;
}): Promise<ForgebayAccountActiveConvexTarget | null> {
  return readForgebayAccountActiveConvexTargetFile(join(repoRoot, ".convex-target.json"));
}

export async function readForgebayAccountActiveConvexTargetFile(
  path: string,
): Promise<ForgebayAccountActiveConvexTarget | null> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    // Other read errors, such as denied access, go on to the caller.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
  return normalizeForgebayAccountActiveConvexTarget(JSON.parse(text));
}

/**
 * Builds a new object from the two trimmed fields and so drops everything else in the value. The
 * mode is checked before the name, which is why `{}` is reported as an empty mode and not as a
 * missing name.
 */
export function normalizeForgebayAccountActiveConvexTarget(value: unknown): ForgebayAccountActiveConvexTarget {
  if (!isRecord(value)) throw new Error("Active Convex target must be an object.");
  const mode = readText(value.mode);
  if (mode !== "preview") {
    throw new Error(`Unsupported active Convex target mode for account scope: ${mode || "(empty)"}.`);
  }
  const deploymentName = readText(value.deploymentName);
  if (!deploymentName) {
    throw new Error("Forgebay preview account scope requires a Convex preview deployment name.");
  }
  return { mode, deploymentName };
}
