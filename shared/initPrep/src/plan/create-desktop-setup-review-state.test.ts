import { expect, test } from "vitest";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { createDesktopSetupReviewState } from "./create-desktop-setup-review-state.ts";
import type { DatabaseCandidate, DatabaseSourceRef } from "./setup-plan.ts";
import { isDesktopSetupReviewApproved, type SetupReviewState } from "./setup-review-state.ts";

function createDatabase({
  database = null,
  host = null,
  port = null,
  refs = [],
  username = null,
  ...fields
}: Partial<DatabaseCandidate & DatabaseCandidate["source"]["resolvedNonSecret"]> & {
  refs?: [role: string, value: string][];
} = {}): DatabaseCandidate {
  return {
    id: "main",
    engine: "postgres",
    displayLabel: "Main",
    canAutomate: true,
    confidence: "high",
    evidence: [],
    source: {
      kind: "database_url",
      refs: refs.map(([role, value]): DatabaseSourceRef => ({ kind: "env_var", role, value })),
      resolvedNonSecret: { host, port, database, username, schema: null, sslMode: null },
      locality: "local",
    },
    target: { mode: "tcp_url", ref: null },
    restoreHint: { commandFamily: "pg_restore", expectedFormat: "custom" },
    skipReason: null,
    ...fields,
  };
}

function reviewDatabase(fields: Parameters<typeof createDatabase>[0]) {
  const { sections } = createDesktopSetupReviewState({
    setupPlan: createTestSetupPlan({ databaseCopies: [createDatabase(fields)] }),
  });
  return sections[4]!.items[0]!;
}

const listItems = ({ sections }: SetupReviewState) =>
  sections.flatMap(({ items }) =>
    items.map(({ detailLines, id, included, subtitle, title }) => [id, title, subtitle, detailLines, included]),
  );

test("each section shows its part of the plan", () => {
  const review = createDesktopSetupReviewState({
    setupPlan: createTestSetupPlan({
      agentInstructions: "Use pnpm.",
      envFiles: [
        { path: ".env", name: "", source: "agent", usage: null },
        { path: "/home/mira/api.env", name: "api", source: "user", scope: "external", usage: " " },
      ],
      secretFiles: [{ path: "key.pem", name: null, description: "Signs tokens" }],
      externalDependencies: [{ name: "ffmpeg", version: "7", evidence: "Dockerfile" }, { name: "jq" }],
      externalConfigs: [
        { path: "/home/mira/.zshrc", name: ".zshrc", description: "", shellRc: { shell: "zsh", stagingId: "0" } },
        { path: "~/.npmrc", name: "npm", description: "Registry" },
      ],
      services: {
        appEntrypoints: [{ command: "npm start", description: "The shop" }],
        backgroundServices: [
          { name: "worker", command: "npm run worker", httpPort: null },
          { name: "mail", command: "mailpit", httpPort: 8025 },
        ],
      },
    }),
  });
  expect(listItems(review)).toEqual([
    ["env_files:env_file:0", ".env", ".env", [], true],
    ["env_files:env_file:1", "api", "/home/mira/api.env", ["Added by you · outside project"], true],
    ["secret_files:secret_file:0", "key.pem", "key.pem", ["Signs tokens"], true],
    ["external_config:external_dependency:0", "ffmpeg@7", "Dependency", ["Dockerfile"], true],
    ["external_config:external_dependency:1", "jq", "Dependency", [], true],
    ["external_config:external_config:0", ".zshrc", "~/.zshrc", [], false],
    ["external_config:external_config:1", "npm", "~/.npmrc", ["Registry"], true],
    ["app_entrypoints:app_entrypoint:0", "npm start", "Command", ["The shop"], true],
    ["services:background_service:0", "worker", "npm run worker", [], true],
    ["services:background_service:1", "mail", "mailpit", ["HTTP port 8025"], true],
  ]);
  expect(review).toMatchObject({ version: 2, planVersion: 1, agentInstructionsDraft: "Use pnpm." });
});

test("the review says where a database was found, and nothing secret", () => {
  expect(
    reviewDatabase({
      id: "api/main db",
      database: " app ",
      host: "localhost",
      port: 5432,
      username: "mira",
      refs: [
        ["url", ".env:DATABASE_URL"],
        ["password", ".env.local:hunter2"],
        ["password", "hunter2"],
        ["host", "postgres://mira:hunter2@db/app"],
        ["env_file", "api/.env"],
        ...["HOST", "PORT", "USER", "HOST", "NAME"].map((name): [string, string] => ["host", name]),
      ],
      evidence: ["compose.yaml", 7 as never],
      canAutomate: false,
    }),
  ).toMatchObject({
    id: "databases:database_copy:api%2Fmain%20db",
    title: "Postgres app · localhost:5432",
    subtitle: ".env, .env.local + 1 more · DATABASE_URL, HOST, PORT, USER + 1 more · user mira",
    detailLines: [
      ".env, .env.local + 1 more · DATABASE_URL, HOST, PORT, USER + 1 more · user mira",
      "Source type: Database URL",
      "Target: TCP URL",
      "Confidence: high",
      "compose.yaml",
    ],
    included: false,
    warning: "Database copy needs manual setup.",
  });
  expect(reviewDatabase({ id: "\ud800", engine: "mysql", port: 3306, skipReason: "Too big." })).toMatchObject({
    title: "MySQL database · port 3306",
    subtitle: "Database URL",
    included: true,
    warning: "Too big.",
  });
});

test("all sections need approval, except for the databases if a complete scan has found none", () => {
  const review = createDesktopSetupReviewState({ setupPlan: createTestSetupPlan() });
  expect(isDesktopSetupReviewApproved(review)).toBe(false);
  const approve = ({ sections }: SetupReviewState) => ({
    sections: sections.map((section) =>
      section.section === "databases" ? section : { ...section, status: "approved" as const },
    ),
  });
  expect(isDesktopSetupReviewApproved(approve(review))).toBe(true);

  const incomplete = createDesktopSetupReviewState({
    setupPlan: createTestSetupPlan(),
    sectionStatuses: { databases: { scanFullyCompleted: false } },
  });
  expect(incomplete.sections[4]!.warnings).toEqual(["Scan output is incomplete."]);
  expect(isDesktopSetupReviewApproved(approve(incomplete))).toBe(false);
});
