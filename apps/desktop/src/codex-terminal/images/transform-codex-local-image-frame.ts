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
 * In a frame that starts a turn, replaces the paths of local pictures with their paths on the machine. Nothing else in
 * the frame changes.
 */
export async function transformCodexLocalImageFrame({
  data,
  rewritePaths,
}: {
  data: string;
  /** Returns the machine's path for each local path, in the same order. */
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
  // From the end, so that the offsets before stay valid.
  for (const [image, index] of [...positions.entries()].reverse()) {
    const { length, offset } = findNodeAtLocation(tree, ["params", "input", index, "path"])!;
    rewritten = rewritten.slice(0, offset) + JSON.stringify(remotePaths[image]) + rewritten.slice(offset + length);
  }
  return { kind: "rewritten", data: rewritten, imageCount: paths.length };
}

/** The input of a frame that starts a turn. Empty for other frames and for invalid JSON. */
function readTurnInput(data: string): unknown[] {
  let frame: unknown;
  try {
    // Not `parseTree`, which also accepts invalid JSON.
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

/** Frames with duplicate keys are refused, since parsers disagree on which value counts. */
function hasDuplicateKeys(root: Node): boolean {
  const waiting = [root];
  for (const { children = [], type } of waiting) {
    const keys = type === "object" ? children.map((property) => property.children?.[0]?.value) : [];
    if (new Set(keys).size < keys.length) return true;
    for (const child of children) waiting.push(child);
  }
  return false;
}
