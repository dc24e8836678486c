import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { readText } from "./read-text.ts";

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
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
  return normalizeForgebayAccountActiveConvexTarget(JSON.parse(text));
}

export function normalizeForgebayAccountActiveConvexTarget(value: unknown): ForgebayAccountActiveConvexTarget {
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    throw new Error("Active Convex target must be an object.");
  }
  const target = value as Record<string, unknown>;
  const mode = readText(target.mode);
  if (mode !== "preview") {
    throw new Error(`Unsupported active Convex target mode for account scope: ${mode || "(empty)"}.`);
  }
  const deploymentName = readText(target.deploymentName);
  if (!deploymentName) {
    throw new Error("Forgebay preview account scope requires a Convex preview deployment name.");
  }
  return { mode, deploymentName };
}
