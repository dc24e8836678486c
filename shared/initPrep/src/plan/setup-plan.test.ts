/*
 * Follows scan outputs through their whole life: reading and validating an agent's answer, merging
 * the outputs into one plan, and storing both on disk. Small builders produce valid answers, and
 * the failing cases spoil one thing at a time. All files go into one temporary folder, which is
 * removed at the end.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { afterAll, expect, test } from "vitest";
import { mergeDesktopLocalCodexScanOutputs } from "./merge-setup-scans.ts";
import { createEmptyScanOutput, createSkippedDesktopLocalCodexScanOutput, readScanOutput } from "./scan-output.ts";
import type { DatabaseCandidate, SetupFileEntry } from "./setup-plan.ts";
import {
  readAvailableDesktopLocalCodexScanOutputs,
  writeDesktopLocalCodexScanOutput,
  writeDesktopLocalCodexSetupPlan,
} from "./setup-plan-files.ts";

const folder = mkdtempSync(join(tmpdir(), "setup-plan-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Passes validation as it stands, which also shows that most of the resolved connection details
 * may be null. Failing cases spread it and replace one field.
 */
const database: DatabaseCandidate = {
  id: "app",
  engine: "postgres",
  displayLabel: "app",
  canAutomate: true,
  confidence: "high",
  evidence: [],
  source: {
    kind: "database_url",
    refs: [{ kind: "env_file", role: "url", value: ".env:DATABASE_URL" }],
    resolvedNonSecret: { host: null, port: 5432, database: null, username: null, schema: null, sslMode: null },
    locality: "local",
  },
  target: { mode: "tcp_url", ref: null },
  restoreHint: { commandFamily: "pg_restore", expectedFormat: "custom" },
  skipReason: null,
};

/**
 * Text is written as it is, so a case can supply broken JSON. Everything else is serialized, which
 * leaves out undefined fields: `skipReason: undefined` tests a missing field. Each call overwrites
 * the same file, so a read must finish before the next call.
 */
function read(category: DesktopInitScanCategory, answer: unknown) {
  const path = join(folder, "answer.json");
  writeFileSync(path, typeof answer === "string" ? answer : JSON.stringify(answer));
  return readScanOutput(category, path);
}

test("reads what a scan found, and nothing else of its answer", async () => {
  const paths = (all: string[]) => all.map((path) => ({ path, description: "" }));
  // These stay: ".codex" and ".claude" folders inside the project, and "~/.codexrc", which merely
  // begins like a managed name.
  const kept = [".codex/config.toml", ".claude/settings.json", "~/.codexrc", "~/.npmrc"];
  // These are dropped: the agents' own configs in a home folder or at another absolute path, with
  // either kind of slash. ".claude.json" is dropped even as a relative path.
  const agents = [
    "~/.codex/config.toml",
    "/home/u/.claude/x.json",
    "~/.claude.json",
    ".claude.json",
    "C:\\u\\.codex\\",
  ];
  // `thoughts` belongs to no list of the category, so it must be gone from the result. Version 7
  // comes through because the reader checks only that the version is a number.
  const answer = { thoughts: "", externalConfigs: paths([...agents, ...kept]), externalDependencies: [{ name: "jq" }] };
  expect(await read("external_config", { ...answer, scanFullyCompleted: false, schemaVersion: 7 })).toEqual({
    schemaVersion: 7,
    scanFullyCompleted: false,
    externalDependencies: [{ name: "jq" }],
    externalConfigs: paths(kept),
  });
});

const head = { schemaVersion: 2, scanFullyCompleted: true };
const databases = (...databaseCandidates: unknown[]) => ({ ...head, databaseCandidates });
const services = (...backgroundServices: unknown[]) => ({ ...head, appEntrypoints: [], backgroundServices });
const web = { name: "web", command: "npm start", httpPort: null };

// Each row holds a label, the category, the answer and a part of the expected message. Null in the
// last place means that the answer must come back unchanged, as with the ids "app" and " app",
// which count as different.
test.for<[string, DesktopInitScanCategory, unknown, string | null]>([
  ["no JSON", "services", "Sorry", "is not valid JSON"],
  ["a list", "services", [], "Invalid services scan output."],
  [
    "a text as completion flag",
    "services",
    { ...head, scanFullyCompleted: "true" },
    "Invalid services scan completion",
  ],
  ["a missing list", "env_and_secrets", { ...head, envFiles: [] }, "Invalid secret files: expected an array."],
  [
    "a config without a path",
    "external_config",
    { ...head, externalDependencies: [], externalConfigs: [{}] },
    "Invalid",
  ],
  ["databases", "databases", databases(database, { ...database, id: " app" }), null],
  ["a repeated id", "databases", databases(database, database), "scan output: ids must be unique."],
  ["a blank id", "databases", databases({ ...database, id: " " }), "Invalid database candidate scan output."],
  ["no skip reason", "databases", databases({ ...database, skipReason: undefined }), "Invalid database candidate"],
  ["half a source", "databases", databases({ ...database, source: { ...database.source, refs: [{}] } }), "Invalid"],
  ["an entrypoint without a command", "services", { ...services(), appEntrypoints: [{ command: " " }] }, "Invalid app"],
  ["services", "services", services(web, { ...web, name: "api", httpPort: 80 }), null],
  ["a repeated name", "services", services(web, web), "Invalid background service scan output."],
  ["a name with a blank", "services", services({ ...web, name: "my web" }), "Invalid background service"],
  ["no port", "services", services({ ...web, httpPort: undefined }), "Invalid background service"],
])("reads only valid scan output: %s", async ([, category, answer, failure]) => {
  // `toThrow` with a text looks for that text inside the message, so a fragment such as "Invalid"
  // is enough.
  if (failure) await expect(read(category, answer)).rejects.toThrow(failure);
  else expect(await read(category, answer)).toEqual(answer);
});

// An env file is taken out of every other list, whereas "key.pem" may be both a secret file and an
// external config. Extra artifacts give way to all three lists, which leaves "models" and
// "Seed.sql".
test("the merged plan lists an env file only as such, and an extra artifact only if no other list has it", () => {
  const files = (...paths: string[]): SetupFileEntry[] => paths.map((path) => ({ path, description: "" }));
  // No output for services is passed, and the plan must still have both of its lists, empty.
  const plan = mergeDesktopLocalCodexScanOutputs({
    scanOutputs: {
      env_and_secrets: {
        ...head,
        envFiles: [{ path: "b.env", usage: "first" }, { path: "a.env" }, { path: "b.env" }, { path: "" }],
        secretFiles: files("b.env", "key.pem"),
      },
      external_config: {
        ...head,
        externalDependencies: [{ name: "redis" }, { name: "Redis" }, { name: "jq" }],
        externalConfigs: files("~/.npmrc", "key.pem", "a.env"),
      },
      extra_artifacts: { ...head, extraArtifacts: files("~/.npmrc", "key.pem", "a.env", "Seed.sql", "models") },
      databases: { ...head, databaseCandidates: [database] },
    },
  });
  // Of the two "b.env" entries the first wins and keeps its usage; the entry with an empty path is
  // gone. Sorting ignores case, as "models" comes before "Seed.sql", yet "redis" and "Redis"
  // remain two dependencies.
  expect(plan).toEqual({
    schemaVersion: 5,
    envFiles: [{ path: "a.env" }, { path: "b.env", usage: "first" }],
    secretFiles: files("key.pem"),
    extraArtifacts: files("models", "Seed.sql"),
    externalDependencies: [{ name: "jq" }, { name: "redis" }, { name: "Redis" }],
    externalConfigs: files("~/.npmrc", "key.pem"),
    databaseCopies: [database],
    services: { appEntrypoints: [], backgroundServices: [] },
  });
});

test("keeps a project's scan outputs and setup plan in private files", async () => {
  const project = { accountScope: null, homeDir: folder, projectId: "p1" };
  const skipped = createSkippedDesktopLocalCodexScanOutput("databases");
  const path = await writeDesktopLocalCodexScanOutput({ ...project, category: "databases", output: skipped });
  // The mask removes the file type from the mode and leaves the permissions: read and write for
  // the owner, nothing for others.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const available = await readAvailableDesktopLocalCodexScanOutputs(project);
  // The services scan has no file here, so it must come back as an empty, unfinished output.
  expect(available).toMatchObject({ databases: skipped, services: createEmptyScanOutput("services") });
  const others = await readAvailableDesktopLocalCodexScanOutputs({ ...project, scanCategories: ["services"] });
  // The stored databases output says it is completed, so false proves that its file was passed
  // over when only services were wanted.
  expect(others.databases.scanFullyCompleted).toBe(false);

  const setupPlan = mergeDesktopLocalCodexScanOutputs({ scanOutputs: available });
  expect(await writeDesktopLocalCodexSetupPlan({ ...project, setupPlan })).toMatch(/setup\.json$/);
});
