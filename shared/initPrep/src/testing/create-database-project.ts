import { chmodSync } from "node:fs";
import { join } from "node:path";
import type { DatabasePlace } from "../databases/get-database-value-for-role.ts";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createTestProject, type TestProject } from "./create-test-project.ts";

export interface DatabaseProject extends TestProject {
  place: DatabasePlace;
  /** Puts a shell script on the user's PATH, where nothing else is. */
  addTool(name: string, script: string): void;
}

/** A project whose databases are dumped by shell scripts in place of the real tools. */
export function createDatabaseProject(): DatabaseProject {
  const project = createTestProject();
  const { root, write } = project;
  write({ "shop/README.md": "", "home/.profile": "", "bin/README.md": "" });
  // Marks processes that a tool leaves behind, so that they are ended after the tests.
  const databaseEnv = { PATH: join(root, "bin"), ORVANE_TEST_FILE: process.env.ORVANE_TEST_FILE };
  return {
    ...project,
    place: { databaseEnv, homeDir: join(root, "home"), repoRoot: join(root, "shop") },
    addTool(name, script) {
      write({ [`bin/${name}`]: `#!/bin/sh\n${script}\n` });
      chmodSync(join(root, "bin", name), 0o755);
    },
  };
}

type Source = DatabaseCandidate["source"];

/** A database as a scan finds it. References are written as "role kind value"; the role "url" makes it a URL source. */
export function describeDatabase({
  refs = [],
  found = {},
  ...fields
}: Partial<DatabaseCandidate> & {
  refs?: string[];
  found?: Partial<Source["resolvedNonSecret"]>;
} = {}): DatabaseCandidate {
  const engine = fields.engine ?? "postgres";
  const nothing = { host: null, port: null, database: null, username: null, schema: null, sslMode: null };
  return {
    id: "main",
    engine,
    displayLabel: "Main",
    canAutomate: true,
    confidence: "high",
    evidence: [],
    source: {
      kind: refs.some((ref) => ref.startsWith("url ")) ? "database_url" : "split_env_vars",
      refs: refs.map((ref) => {
        const [role = "", kind = "", ...value] = ref.split(" ");
        return { role, kind, value: value.join(" ") };
      }),
      resolvedNonSecret: { ...nothing, ...found },
      locality: "local",
    },
    target: { mode: "tcp_url", ref: null },
    restoreHint:
      engine === "postgres"
        ? { commandFamily: "pg_restore", expectedFormat: "custom" }
        : { commandFamily: "mysql", expectedFormat: "sql" },
    skipReason: null,
    ...fields,
  };
}
