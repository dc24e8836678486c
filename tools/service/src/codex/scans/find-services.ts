/*
 * Finds the commands that start a project's app and the Compose services it needs in the
 * background. Commands that the person named in the feedback end the generator before its first
 * step. Otherwise one step reads the project's start files and the next one its Compose files.
 */
import type { ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { printStartFiles, readAppStarts } from "../app-starts.ts";
import { printComposeFiles, readComposeServices, startComposeService } from "../compose-services.ts";
import type { Assignment, ScanStep } from "../scan.ts";

/** Images whose ports don't speak HTTP. */
const STORES = /postgres|mysql|mariadb|mongo|redis|valkey|memcached|kafka/;

export function* findServices({ feedback, places }: Assignment): Generator<ScanStep, ScanOutputs["services"], string> {
  // Takes what stands between backticks on one line: "Use `npm run dev`" gives the command "npm
  // run dev".
  const named = [...feedback.matchAll(/`([^`\n]+)`/g)].map(([, command = ""]) => ({
    command,
    description: "As you have said",
  }));
  // Commands that the person has named replace the scan, whose own commands Codex can't run in most containers.
  if (named.length > 0) {
    return { schemaVersion: 2, appEntrypoints: named, backgroundServices: [], scanFullyCompleted: true };
  }
  const startFiles = yield {
    say: "Looking for how the project starts: in package.json, Python apps, Makefiles and Procfiles.",
    run: printStartFiles(places),
  };
  const appEntrypoints = readAppStarts(startFiles);
  const composeFiles = yield {
    say: `Ways to start the app found: ${appEntrypoints.length}. Now looking for services in Compose files.`,
    run: printComposeFiles(places),
  };
  // Keeps one service per name. Files come sorted by path, and a later one replaces an earlier
  // one, so "docker-compose.yml" wins over "compose.yaml" in the same folder.
  const services = new Map(readComposeServices(composeFiles).map((service) => [service.name, service]));
  const backgroundServices = [...services.values()].map((service) => ({
    name: service.name,
    command: startComposeService(service),
    httpPort: STORES.test(service.image) ? null : service.port,
  }));
  return { schemaVersion: 2, appEntrypoints, backgroundServices, scanFullyCompleted: true };
}
