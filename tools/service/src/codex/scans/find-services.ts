import type { AppEntrypoint, ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { printComposeFiles, readComposeServices, startComposeService } from "../compose-services.ts";
import { findFiles, forEachFile, quote, readSections } from "../file-commands.ts";
import type { Assignment, ScanStep } from "../scan.ts";

/** They answer no browser. */
const STORES = /postgres|mysql|mariadb|mongo|redis|valkey|memcached|kafka/;

export function* findServices({ places }: Assignment): Generator<ScanStep, ScanOutputs["services"], string> {
  const scripts = yield {
    say: "Reading the scripts in package.json to see how the project starts.",
    run: forEachFile(findFiles(places, ["package.json"]), `sed -n -e '/"scripts"/,/}/p' -e '/ependencies"/p' "$file"`),
  };
  const appEntrypoints = keepOutermost(readSections(scripts)).flatMap(([path, lines]) => findEntrypoint(path, lines));
  const composeFiles = yield {
    say: `Ways to start the app found: ${appEntrypoints.length}. Now looking for services in Compose files.`,
    run: printComposeFiles(places),
  };
  const services = new Map(readComposeServices(composeFiles).map((service) => [service.name, service]));
  const backgroundServices = [...services.values()].map((service) => ({
    name: service.name,
    command: startComposeService(service),
    httpPort: STORES.test(service.image) ? null : service.port,
  }));
  return { schemaVersion: 2, appEntrypoints, backgroundServices, scanFullyCompleted: true };
}

/** What a machine has to install first: no dependencies travel. */
const DEPENDENCIES = /"(?:dependencies|devDependencies)": *{ *(?:"|$)/m;

/** A package starts those inside its folder as well. */
function keepOutermost(packages: [path: string, lines: string[]][]): [path: string, lines: string[]][] {
  const startable = packages.filter(([path, lines]) => findEntrypoint(path, lines).length > 0);
  const folderOf = (path: string) => path.slice(0, path.lastIndexOf("/") + 1);
  return startable.filter(
    ([path]) => !startable.some(([other]) => other !== path && folderOf(path).startsWith(folderOf(other))),
  );
}

function findEntrypoint(path: string, lines: string[]): AppEntrypoint[] {
  const scripts = lines.join("\n");
  for (const name of ["dev", "start", "serve"]) {
    const script = new RegExp(`"${name}": *("(?:[^"\\\\]|\\\\.)+")`).exec(scripts)?.[1];
    if (!script) continue;
    const folder = path.slice(0, -"/package.json".length);
    const install = DEPENDENCIES.test(scripts) ? "npm install && " : "";
    const command = `${folder ? `cd ${quote(folder)} && ` : ""}${install}npm run ${name}`;
    return [{ command, description: `Runs ${JSON.parse(script)}` }];
  }
  return [];
}
