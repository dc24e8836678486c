const GENERATED = [
  ...[".cache", ".git", ".next", ".venv", "__pycache__", "build", "coverage", "dist", "node_modules"],
  ...["target", "vendor", "venv"],
];
const LONGEST_LIST = 200;

/** Prints the paths of files by name patterns, and by what a line of theirs matches. */
export function findFiles(places: readonly string[], names: readonly string[], line?: string): string {
  const roots = places.map((place) => quote(place === "." ? place : `./${place}`)).join(" ");
  const print = line ? `-exec grep -lE ${quote(line)} {} +` : "-print";
  // Many people keep such files elsewhere, and a link in their place.
  const named = `\\( -type f -o -type l \\) ${matchAny(names)} ${print}`;
  return `find ${roots} ${matchAny(GENERATED)} -prune -o ${named} 2>/dev/null | head -n ${LONGEST_LIST}`;
}

/** The same for files that git wouldn't bring along. */
export function findUntracked(places: readonly string[], names: readonly string[]): string {
  const isTracked = `git -C "$(dirname "$file")" ls-files --error-unmatch "$(basename "$file")" >/dev/null 2>&1`;
  return `${findFiles(places, names)} | while IFS= read -r file; do ${isTracked} || echo "$file"; done`;
}

/** Runs a command on each file of a list, as `$file`. */
export function forEachFile(list: string, command: string): string {
  // Files may end without a line break.
  return `${list} | while IFS= read -r file; do echo "${HEADING}$file"; ${command}; echo; done`;
}

export function readPaths(output: string): string[] {
  return readLines(output).map(stripDot).sort();
}

/** What was printed of files, by path. */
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

/** With the slash at its end; nothing for the working directory. */
export function folderOf(path: string): string {
  return path.slice(0, path.lastIndexOf("/") + 1);
}

/** For a shell, and plain where it can be. */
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
