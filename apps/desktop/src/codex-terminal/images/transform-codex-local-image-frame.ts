import { isRecord, readRecord } from "@orvane/forgebay-core/read-value";
import { findNodeAtLocation, type Node, parseTree } from "jsonc-parser";

export class CodexLocalImageFrameError extends Error {
  override readonly name = "CodexLocalImageFrameError";
  constructor() {
    super("Codex local-image input used an invalid protocol frame.");
  }
}

export type CodexLocalImageFrameResult =
  { kind: "passthrough"; data: string } | { kind: "rewritten"; data: string; imageCount: number };

const DETAILS = [undefined, null, "auto", "low", "high", "original"];

/**
 * Puts the machine's paths in place of local ones where a frame begins a turn with pictures of this computer. Nothing
 * else of the frame changes.
 */
export async function transformCodexLocalImageFrame({
  data,
  rewritePaths,
}: {
  data: string;
  /** Gives the machine's path for each local one, in their order. */
  rewritePaths(paths: string[]): Promise<unknown[]>;
}): Promise<CodexLocalImageFrameResult> {
  const items = readTurnInput(data);
  const positions = [...items.keys()].filter((index) => isLocalImage(items[index]));
  if (positions.length === 0) return { kind: "passthrough", data };

  const tree = parseTree(data);
  if (!tree || hasDuplicateKeys(tree)) throw new CodexLocalImageFrameError();
  const paths = positions.map((index) => readPath(readRecord(items[index])));
  const remotePaths = await rewritePaths(paths);
  const isUsable = (path: unknown) => typeof path === "string" && path.startsWith("/");
  if (remotePaths.length !== paths.length || !remotePaths.every(isUsable)) throw new CodexLocalImageFrameError();

  let rewritten = data;
  // From the end, so that the places before stay where they are.
  for (const [image, index] of [...positions.entries()].reverse()) {
    const { length, offset } = findNodeAtLocation(tree, ["params", "input", index, "path"])!;
    rewritten = rewritten.slice(0, offset) + JSON.stringify(remotePaths[image]) + rewritten.slice(offset + length);
  }
  return { kind: "rewritten", data: rewritten, imageCount: paths.length };
}

/** Empty for every other frame, and for what is no JSON: the tree's parser would repair that. */
function readTurnInput(data: string): unknown[] {
  let frame: unknown;
  try {
    frame = JSON.parse(data);
  } catch {
    return [];
  }
  const { method, params } = readRecord(frame);
  const { input } = readRecord(params);
  return method === "turn/start" && Array.isArray(input) ? input : [];
}

function isLocalImage(item: unknown): boolean {
  return isRecord(item) && item.type === "localImage";
}

function readPath({ detail, path }: Record<string, unknown>): string {
  if (typeof path !== "string" || path === "" || !DETAILS.includes(detail as string)) {
    throw new CodexLocalImageFrameError();
  }
  return path;
}

/** Readers disagree on which of two equal keys counts. */
function hasDuplicateKeys(root: Node): boolean {
  const waiting = [root];
  for (const { children = [], type } of waiting) {
    const keys = type === "object" ? children.map((property) => property.children?.[0]?.value) : [];
    if (new Set(keys).size < keys.length) return true;
    for (const child of children) waiting.push(child);
  }
  return false;
}
