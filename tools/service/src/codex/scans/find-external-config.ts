/*
 * Collects what a project needs from outside its folder: pinned versions of language runtimes and,
 * if allowed, settings of package managers in the home folder. The first command prints the first
 * line of each version file. The second prints only the paths of settings that exist and whose
 * project file was found too.
 */
import type { ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { findFiles, forEachFile, readPaths, readSections } from "../file-commands.ts";
import type { Assignment, ScanStep } from "../scan.ts";

const PROGRAMS: Readonly<Record<string, string>> = {
  ".nvmrc": "node",
  ".node-version": "node",
  ".python-version": "python",
  ".ruby-version": "ruby",
};

/** Settings in the home folder, each with the project file for which they matter. */
const HOME_SETTINGS: readonly [projectFile: string, path: string, description: string][] = [
  ["package.json", ".npmrc", "Settings of npm, often with the sign-in to a private registry."],
  ["pyproject.toml", ".config/pip/pip.conf", "Settings of pip, often with the address of a private index."],
  ["Cargo.toml", ".cargo/credentials.toml", "Sign-in of cargo."],
  ["pom.xml", ".m2/settings.xml", "Settings of Maven, often with the sign-in to a private repository."],
];

export function* findExternalConfig({
  places,
  mayLookOutside,
}: Assignment): Generator<ScanStep, ScanOutputs["external_config"], string> {
  const pins = yield {
    say: "Looking for the versions that the project pins.",
    run: forEachFile(findFiles(places, Object.keys(PROGRAMS)), 'head -n 1 "$file"'),
  };
  // A blank first line is dropped by `readSections`, so the version is then null.
  const externalDependencies = readSections(pins).map(([path, [version = null]]) => ({
    name: PROGRAMS[path.slice(path.lastIndexOf("/") + 1)]!,
    version,
    evidence: `\`${path}\``,
  }));
  // Without the permission, this step isn't yielded at all, and the empty text leads to an empty
  // list. In the command, the shell expands the bare `~` for the test, while the quoted one in
  // `echo` is printed as it stands.
  const homeFiles = mayLookOutside
    ? yield {
        say: "Checking the home folder for settings of the project's package managers.",
        run: HOME_SETTINGS.map(
          ([projectFile, path]) =>
            `if [ -f ~/${path} ] && [ -n "$(${findFiles(places, [projectFile])})" ]; then echo '~/${path}'; fi`,
        ).join("; "),
      }
    : "";
  const externalConfigs = readPaths(homeFiles).map((path) => {
    // Compares with the literal `~/`, just as the command printed it.
    const [, , description = ""] = HOME_SETTINGS.find(([, file]) => path === `~/${file}`) ?? [];
    return { path, name: null, description };
  });
  return { schemaVersion: 2, externalDependencies, externalConfigs, scanFullyCompleted: true };
}
