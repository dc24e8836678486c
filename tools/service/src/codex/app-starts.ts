import type { AppEntrypoint } from "@orvane/init-prep/plan/setup-plan";
import { type FileLines, findFiles, folderOf, forEachFile, quote, readSections } from "./file-commands.ts";
import { findPackageManager, LOCK_FILES } from "./find-package-manager.ts";

interface AppStart extends AppEntrypoint {
  folder: string;
  /** Starts only this app. Other commands count as starting the apps in their subfolders, too. */
  startsItselfAlone?: boolean;
}

const PYTHON_APP = "= *(Flask|FastAPI)\\(";
const NAMED = [
  ...["Makefile", "Procfile", "manage.py", "package.json", "pnpm-workspace.yaml", "requirements.txt"],
  ...Object.keys(LOCK_FILES),
];
const PRINT_LINES = `case "$file" in
  *package.json) sed -n -e '/"scripts"/,/}/p' -e '/ependencies"/p' -e '/"packageManager"/p' -e '/"workspaces"/p' "$file" ;;
  *.py) grep -E ${quote(PYTHON_APP)} "$file" ;;
  *file) grep -E '^(dev|run|serve|start|web):' "$file" ;;
esac`;

/** A command that prints what `readAppStarts` reads. */
export function printStartFiles(places: readonly string[]): string {
  return forEachFile(`{ ${findFiles(places, NAMED)}; ${findFiles(places, ["*.py"], PYTHON_APP)}; }`, PRINT_LINES);
}

/** How a person would start the project's apps to work on them: one way for each. */
export function readAppStarts(output: string): AppEntrypoint[] {
  const files = new Map(readSections(output));
  const starts = [findScript, findPythonApp, findTarget, findProcess].flatMap((find) =>
    [...files].flatMap(([path, lines]) => find(path, lines.join("\n"), files) ?? []),
  );
  const isStartedBy = (inner: AppStart, outer: AppStart) =>
    outer.folder === inner.folder
      ? starts.indexOf(outer) < starts.indexOf(inner)
      : inner.folder.startsWith(outer.folder) && (!outer.startsItselfAlone || inner.startsItselfAlone);
  return starts
    .filter((start) => !starts.some((other) => other !== start && isStartedBy(start, other)))
    .map(({ command, description, folder }) => ({
      command: [
        ...(folder ? [`cd ${quote(folder.slice(0, -1))}`] : []),
        ...installPackages(folder, files),
        command,
      ].join(" && "),
      description,
    }));
}

/** Commands that install the packages, which aren't copied to the machine. */
function installPackages(folder: string, files: FileLines): string[] {
  const text = files.get(`${folder}package.json`)?.join("\n") ?? "";
  const hasPackages =
    /"(?:dependencies|devDependencies)": *{ *(?:"|$)|"workspaces":/m.test(text) ||
    files.has(`${folder}pnpm-workspace.yaml`);
  return [
    ...(hasPackages ? [`${findPackageManager(folder, files)} install`] : []),
    ...(files.has(`${folder}requirements.txt`) ? ["python3 -m pip install -r requirements.txt"] : []),
  ];
}

function findScript(path: string, text: string, files: FileLines): AppStart | undefined {
  if (nameOf(path) !== "package.json") return;
  const folder = folderOf(path);
  for (const name of ["dev", "start:dev", "start", "serve"]) {
    const script = new RegExp(`"${name}": *("(?:[^"\\\\]|\\\\.)+")`).exec(text)?.[1];
    if (!script) continue;
    const command = `${findPackageManager(folder, files)} run ${name}`;
    return { folder, command, description: `Runs ${JSON.parse(script)}` };
  }
}

function findPythonApp(path: string, text: string, files: FileLines): AppStart | undefined {
  const description = `Runs ${path}`;
  if (nameOf(path) === "manage.py") {
    return { folder: folderOf(path), command: "python3 manage.py runserver", description, startsItselfAlone: true };
  }
  const [, variable, framework] = /(\w+)[\w :.]*= *(Flask|FastAPI)\(/.exec(text) ?? [];
  if (!framework) return;
  const module = path.replace(/(\/__init__)?\.py$/, "");
  const folder = findProject(folderOf(module), files) ?? folderOf(module);
  const name = module.slice(folder.length).replaceAll("/", ".");
  const command = framework === "Flask" ? `flask --app ${name} --debug run` : `uvicorn ${name}:${variable} --reload`;
  return { folder, command: `python3 -m ${command}`, description, startsItselfAlone: true };
}

/** The nearest folder with a requirements.txt, this one or one above. Python's module names are relative to it. */
function findProject(folder: string, files: FileLines): string | undefined {
  if (files.has(`${folder}requirements.txt`)) return folder;
  return folder ? findProject(folderOf(folder.slice(0, -1)), files) : undefined;
}

function findTarget(path: string, text: string): AppStart | undefined {
  const target = ["dev", "start", "serve", "run"].find((name) => new RegExp(`^${name}:`, "m").test(text));
  if (nameOf(path) !== "Makefile" || !target) return;
  return { folder: folderOf(path), command: `make ${target}`, description: `Does what \`${path}\` says` };
}

function findProcess(path: string, text: string): AppStart | undefined {
  const command = /^web: *(.+)$/m.exec(text)?.[1];
  if (nameOf(path) !== "Procfile" || !command) return;
  // Sets PORT, as programs do that run a Procfile.
  return {
    folder: folderOf(path),
    command: `export PORT=5000 && ${command}`,
    description: `Does what \`${path}\` says`,
  };
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
