/*
 * Lists environment files and files with keys or credentials that git doesn't track. The first
 * command prints variable names and their count for each environment file, not the values; the
 * second prints only the paths of secret files. Both results are turned into short descriptions
 * for the answer.
 */
import type { ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { findUntracked, forEachFile, readPaths, readSections } from "../file-commands.ts";
import type { Assignment, ScanStep } from "../scan.ts";

const ENV_FILES = [".env", ".env.*", "*.env", ".envrc", ".dev.vars"];
/**
 * The order matters where a name fits several patterns, as the first one gives the description:
 * "service-account-credentials.json" is described as "Credentials".
 */
const SECRET_FILES: readonly [pattern: string, description: string][] = [
  ["*.pem", "Key or certificate"],
  ["*.key", "Private key"],
  ["*.p12", "Key and certificate"],
  ["*.pfx", "Key and certificate"],
  ["*.jks", "Java key store"],
  ["*.keystore", "Key store"],
  ["id_rsa", "SSH key"],
  ["id_ed25519", "SSH key"],
  ["*credentials*.json", "Credentials"],
  ["*service-account*.json", "Credentials of a service account"],
  ["*secret*.json", "Secrets"],
  ["*secret*.yaml", "Secrets"],
  ["*secret*.yml", "Secrets"],
];
// Prints the first three names and the count of all, since the CLI cuts long output. Takes only upper-case names: other
// lines with a "=" may be part of a private key.
const PRINT_NAMES = `sed -nE 's/^(export +)?([A-Z][A-Z0-9_]*)=.*/\\2/p' "$file" | awk 'NR <= 3; END { print NR }'`;

export function* findEnvAndSecretFiles({
  places,
}: Assignment): Generator<ScanStep, ScanOutputs["env_and_secrets"], string> {
  const variables = yield {
    say: "Looking for environment files that git leaves behind.",
    run: forEachFile(findUntracked(places, ENV_FILES), PRINT_NAMES),
  };
  // The pattern ".env.*" also finds templates such as ".env.example", which are left out here.
  const envFiles = readSections(variables)
    .filter(([path]) => !/\.(dist|example|sample|template)$/.test(path))
    .map(([path, names]) => ({ path, name: null, usage: describeNames(names) }));
  const secrets = yield {
    say: `Environment files found: ${envFiles.length}. Now looking for keys and credentials.`,
    run: findUntracked(
      places,
      SECRET_FILES.map(([pattern]) => pattern),
    ),
  };
  const secretFiles = readPaths(secrets).map((path) => ({ path, name: null, description: describeSecret(path) }));
  return { schemaVersion: 2, envFiles, secretFiles, scanFullyCompleted: true };
}

/**
 * The last line is the count that awk prints. The lines A, B, C and 5 become "Sets A, B, C and 2
 * more."; a lone 0 gives null.
 */
function describeNames(lines: string[]): string | null {
  const names = lines.slice(0, -1);
  if (names.length === 0) return null;
  const rest = Number(lines.at(-1)) - names.length;
  return `Sets ${names.join(", ")}${rest > 0 ? ` and ${rest} more` : ""}.`;
}

function describeSecret(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  // Each part between the stars must occur somewhere in the name. The paths were found by these
  // same patterns, so at least one entry fits.
  const matches = (pattern: string) => pattern.split("*").every((part) => name.includes(part));
  return `${SECRET_FILES.find(([pattern]) => matches(pattern))?.[1]}.`;
}
