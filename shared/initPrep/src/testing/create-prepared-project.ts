/*
 * Builds a temporary project on disk that has just had its bundle prepared: a git repository in
 * `shop`, staged files in the state directory, and a state file in the phase `bundle_prepared`.
 * Account scope, home folder and project id together go to the path resolvers, so they decide
 * where the state lands. No copy of the state is held in memory: reads and changes go through the
 * file, so a test also sees what other code has written there.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import {
  resolveDesktopInitLocalPrepStatePath,
  resolveDesktopInitPendingDataKeyPath,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { createDesktopSetupReviewState } from "../plan/create-desktop-setup-review-state.ts";
import { normalizeRepo } from "../project/repo-identity.ts";
import { createLocalPrepState, type DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createTestProject, type TestProject } from "./create-test-project.ts";

export interface PreparedProject extends TestProject {
  homeDir: string;
  /** The project, as pages identify it in their requests. */
  repo: { repoRoot: string; projectId: string; alias: string };
  /** Where the client keeps its own files for the project. */
  stateDir: string;
  /** The folder with the bundle's files, not yet encrypted. */
  stagingRoot: string;
  readState(): DesktopLocalPrepState;
  /**
   * Merges only at the top level: a nested object such as `bundle` is replaced whole, and a field
   * given as undefined disappears from the JSON.
   */
  changeState(fields: Partial<DesktopLocalPrepState>): void;
}

/** A project of one account, with a bundle of these files that is ready to be sent. */
export function createPreparedProject({
  accountScope,
  files,
}: {
  accountScope: ForgebayAccountScope | null;
  files: Readonly<Record<string, string>>;
}): PreparedProject {
  const test = createTestProject();
  const homeDir = join(test.root, "home");
  const repo = { repoRoot: join(test.root, "shop"), projectId: "shop-1", alias: "shop" };
  const project = { accountScope, homeDir, projectId: repo.projectId };
  const stateDir = resolveDesktopInitProjectStateDir(project);
  const statePath = resolveDesktopInitLocalPrepStatePath(project);
  const stagingRoot = join(stateDir, "bundle-staging", "1");
  // `test.write` takes paths from the root, so this cuts off the root and the slash after it: with
  // the root `/tmp/p`, `/tmp/p/home/a` becomes `home/a`. It works only for paths below the root.
  const relative = (path: string) => path.slice(test.root.length + 1);
  const writeState = (state: object) => test.write({ [relative(statePath)]: JSON.stringify(state) });
  const readState = (): DesktopLocalPrepState => JSON.parse(readFileSync(statePath, "utf8"));

  test.createRepo("shop");
  test.write(
    Object.fromEntries(Object.entries(files).map(([path, text]) => [join(relative(stagingRoot), path), text])),
  );
  const start = {
    dirtyWorktree: null,
    pendingBundleDataKeyPath: resolveDesktopInitPendingDataKeyPath(project),
    projectLayoutClaims: null,
    repo: normalizeRepo(repo),
    selectedAgents: { codex: true, claudeCode: false },
    shallowRepoWarnings: [],
  };
  // The order of the spread matters: the fields after it override those of the fresh state, which
  // moves the project on to the prepared phase.
  writeState({
    ...createLocalPrepState(start),
    phase: "bundle_prepared",
    agentThreadHistory: { items: [] },
    setupReviewState: createApprovedReview(),
    bundle: {
      stagingRoot,
      agentSettings: [],
      categories: {},
      uncompressedSizeBytes: Object.values(files).join("").length,
    },
  });
  return {
    ...test,
    homeDir,
    repo,
    stateDir,
    stagingRoot,
    readState,
    changeState: (fields) => writeState({ ...readState(), ...fields }),
  };
}

/**
 * Starts from a plan without findings and approves whichever sections the review creates for it,
 * leaving their other fields as they are.
 */
function createApprovedReview() {
  const review = createDesktopSetupReviewState({
    setupPlan: {
      schemaVersion: 5,
      ...{ envFiles: [], secretFiles: [], extraArtifacts: [], externalDependencies: [], externalConfigs: [] },
      databaseCopies: [],
      services: { appEntrypoints: [], backgroundServices: [] },
    },
  });
  return { ...review, sections: review.sections.map((section) => ({ ...section, status: "approved" as const })) };
}
