/*
 * Compares the folders that each guide lists with those on disk, and the relative imports between
 * them with the guide's order. All mismatches are gathered before they are printed, and one is
 * enough for exit code 1.
 */
import { globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** Guides that list the folders of a place in the order in which they import each other. */
const MAPS = [
  { guide: "CONTRIBUTING.md", place: "apps/desktop/src", row: /^\| `([\w-]+)` \|/gm, basics: "last" },
  { guide: "shared/initPrep/README.md", place: "shared/initPrep/src", row: /^- `([\w-]+)\/`/gm, basics: "first" },
] as const;
/**
 * Matches static and dynamic imports, but only relative paths in double quotes.
 */
const IMPORT = /\b(?:from|import) ?\(?"(\.[^"]+)"/g;

const root = fileURLToPath(new URL("..", import.meta.url));
const faults = MAPS.flatMap(findFaults);
for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;

function findFaults({ basics, guide, place, row }: (typeof MAPS)[number]): string[] {
  const listed = Array.from(readText(guide).matchAll(row), ([, name]) => name!);
  // Puts the basics first for both guides, so that a folder may import only itself and those
  // before it.
  const order = basics === "first" ? listed : listed.reverse();
  // Tests may take what they need from anywhere.
  const files = globSync("*/**/*.ts", { cwd: join(root, place) }).filter((file) => !file.endsWith(".test.ts"));
  const folders = [...new Set(files.map(topFolder))];
  return [
    ...listed
      .filter((name) => !folders.includes(name))
      .map((name) => `${guide} lists "${name}", which isn't in ${place}.`),
    ...folders.filter((name) => !listed.includes(name)).map((name) => `${guide} doesn't list "${name}" of ${place}.`),
    ...files.flatMap((file) => {
      // With the order a, b, c, a file in b has 1: importing from a (0) passes, from c (2) is
      // reported. Folders that aren't listed get -1, so importing from them is never reported
      // here.
      const own = order.indexOf(topFolder(file));
      const imports = Array.from(readText(join(place, file)).matchAll(IMPORT), ([, path]) =>
        join(dirname(file), path!),
      );
      return imports
        .filter((path) => order.indexOf(topFolder(path)) > own)
        .map((path) => `${place}/${file} imports ${path}, against the order in ${guide}.`);
    }),
  ];
}

function topFolder(path: string): string {
  return path.split("/")[0]!;
}

function readText(path: string): string {
  return readFileSync(join(root, path), "utf8");
}
