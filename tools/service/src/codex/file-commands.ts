const GENERATED = [
  ...[".cache", ".git", ".next", ".venv", "__pycache__", "build", "coverage", "dist", "node_modules"],
  ...["target", "vendor", "venv"],
];
const LONGEST_LIST = 200;

/** A command that lists the files whose names match a pattern and, if `line` is given, that have a matching line. */
export function findFiles(places: readonly string[], names: readonly string[], line?: string): string {
  const roots = places.map((place) => quote(place === "." ? place : `./${place}`)).join(" ");
  const print = line ? `-exec grep -lE ${quote(line)} {} +` : "-print";
  // Also finds symlinks, as many people keep such files elsewhere.
  const named = `\\( -type f -o -type l \\) ${matchAny(names)} ${print}`;
  return `find ${roots} ${matchAny(GENERATED)} -prune -o ${named} 2>/dev/null | head -n ${LONGEST_LIST}`;
}

/** Like `findFiles`, but only prints files that git doesn't track. */
export function findUntracked(places: readonly string[], names: readonly string[]): string {
  const isTracked = `git -C "$(dirname "$file")" ls-files --error-unmatch "$(basename "$file")" >/dev/null 2>&1`;
  return `${findFiles(places, names)} | while IFS= read -r file; do ${isTracked} || echo "$file"; done`;
}

/** A command that runs `command` for each path that the command `list` prints, with the path in `$file`. */
export function forEachFile(list: string, command: string): string {
  // The last `echo` is for files that end without a line break.
  return `${list} | while IFS= read -r file; do echo "${HEADING}$file"; ${command}; echo; done`;
}

export function readPaths(output: string): string[] {
  return readLines(output).map(stripDot).sort();
}

/** The lines that were printed for each file, by path. */
export type FileLines = ReadonlyMap<string, string[]>;

/** What `forEachFile` printed, by path. */
export function readSections(output: string): [path: string, lines: string[]][] {
  const sections: [string, string[]][] = [];
  for (const line of readLines(output)) {
    if (line.startsWith(HEADING)) sections.push([stripDot(line.slice(HEADING.length)), []]);
    else sections.at(-1)?.[1].push(line);
  }
  return sections.sort(([a], [b]) => (a < b ? -1 : 1));
}

/** The folder of a path, with a slash at its end. Empty for the working directory. */
export function folderOf(path: string): string {
  return path.slice(0, path.lastIndexOf("/") + 1);
}

/** Quotes a text for a shell, if it needs quotes. */
export function quote(text: string): string {
  return /^[\w./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}

const HEADING = "=== ";

function readLines(output: string): string[] {
  return output.split("\n").filter((line) => line.trim() !== "");
}

function stripDot(path: string): string {
  return path.replace(/^\.\//, "");
}

function matchAny(names: readonly string[]): string {
  return `\\( ${names.map((name) => `-name ${quote(name)}`).join(" -o ")} \\)`;
}
