import { type Node, type ParseError, parseTree } from "jsonc-parser";
import { isMostlyText } from "../../machine-daemon/is-mostly-text.ts";

/** Matches every frame that may name a local file: JSON may also write the letters as `\u` escapes. */
const MAY_NAME_FILES = /local(?:Image|Audio)|\\u00[4-7]/i;

/**
 * Changes the paths of pictures and recordings in a machine's frame so that they lead to no local file. They are paths
 * on the machine, but the CLI would read them on this computer, and upload the files when the user sends the same
 * message again. Null for a frame that can't be parsed.
 */
export function hideLocalFiles(frame: string): string | null {
  if (!MAY_NAME_FILES.test(frame)) return frame;
  if (!isMostlyText(Buffer.from(frame))) return null;
  const paths = findPaths(frame);
  if (!paths) return null;
  let end = 0;
  const pieces = paths.map(({ length, offset, value }) => {
    const before = frame.slice(end, offset);
    end = offset + length;
    return before + JSON.stringify(`/dev/null${value.replaceAll("..", "")}`);
  });
  return [...pieces, frame.slice(end)].join("");
}

/** The paths to change, in the order of the text; null if the frame can't be parsed. */
function findPaths(frame: string): Node[] | null {
  const errors: ParseError[] = [];
  let tree: Node | undefined;
  try {
    tree = parseTree(frame, errors, { disallowComments: true });
  } catch {
    // The frame is nested too deeply for the parser.
  }
  if (!tree || errors.length > 0) return null;
  const paths: Node[] = [];
  const waiting = [tree];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const { children = [], type } = node;
    // Takes all values of a repeated key: parsers disagree on which one counts.
    const valuesOf = (key: string) =>
      children.filter((property) => property.children?.[0]?.value === key).map((property) => property.children![1]!);
    if (type === "object" && valuesOf("type").some(({ value }) => value === "localImage" || value === "localAudio"))
      paths.push(...valuesOf("path").filter(({ value }) => typeof value === "string"));
    for (const child of children) waiting.push(child);
  }
  return paths.sort((a, b) => a.offset - b.offset);
}
