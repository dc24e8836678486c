import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createDatabaseProject, describeDatabase } from "../testing/create-database-project.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

test("a page learns which databases can be copied, with the tools and settings of the user's own shell", async () => {
  const { addTool, place, root, write } = createDatabaseProject();
  addTool("pg_dump", 'echo "$PGDATABASE $@" > asked');
  write({ "home/.profile": `export PATH=${root}/bin:$PATH DATABASE_URL=postgres:///shop` });
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { HOME: place.homeDir, PATH: process.env.PATH, SHELL: "/bin/sh" },
    homeDir: place.homeDir,
    ...createTestScans(),
  });
  const preflight = (databaseCandidates: unknown) =>
    service.preflightDatabaseDumps({
      repo: { repoRoot: place.repoRoot, projectId: "shop-1", alias: "shop" },
      databaseCandidates,
      databaseValidationMode: "connection",
    });

  const shop = describeDatabase({ refs: ["url env_var DATABASE_URL"] });
  expect(await preflight([shop, { canAutomate: "yes" }, null])).toEqual({ ok: true, failures: [] });
  expect(readFileSync(join(place.repoRoot, "asked"), "utf8")).toMatch(
    /^shop --schema-only --exclude-schema=\* --format=custom --file \S+\/0-main.dump\n$/,
  );
  expect(await preflight("none")).toEqual({ ok: true, failures: [] });
  expect(await preflight([{ canAutomate: true, engine: "postgres" }])).toMatchObject({
    ok: false,
    failures: [{ candidateId: null, label: "database", message: "Unsupported Postgres dump format." }],
  });
});
