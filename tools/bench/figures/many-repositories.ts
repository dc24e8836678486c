/*
 * Times how long the service takes to prepare a bundle of 60 generated repositories, beside a
 * shell script that packs the same repositories with git and tar. The repositories are created,
 * the preparation started and its scans skipped only once, before compareWork gets its two
 * functions. Both functions read the same project folder. All of it lies in a temporary folder,
 * which is removed when measure ends, even by an error.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createDesktopLocalPrepService } from "../../../shared/initPrep/src/operations/create-local-prep-service.ts";
import { createTestInitJobService } from "../../../shared/initPrep/src/testing/create-test-init-job-service.ts";
import { createTestScans } from "../../../shared/initPrep/src/testing/create-test-scans.ts";
import { compareWork } from "../compare-in-turns.ts";
import { createRepositories } from "../create-repositories.ts";
import type { Figure } from "../figure.ts";

const RUNS = 3;
const REPOSITORIES = 60;

/**
 * Bash sees `$1` and `$name` as they stand, since a template literal only fills in a dollar sign
 * with a brace. `$1` is the output folder. Each repository gives three files: all its refs, the
 * tracked changes since HEAD, staged or not, and the untracked files that aren't ignored. Null
 * bytes between the names keep names with spaces or line breaks whole.
 */
const PACK_BY_HAND = `
for name in */; do
  cd $name && mkdir "$1/$name"
  git bundle create -q "$1/$name/history" --all
  git diff --binary HEAD > "$1/$name/changes"
  git ls-files -z --others --exclude-standard | tar -c --null -T - -f "$1/$name/files" && cd ..
done`;

export const manyRepositories: Figure = {
  name: `Bundling ${REPOSITORIES} repositories`,
  peer: "git bundle, git diff, tar",
  aim: { ratio: 3 },
  async measure() {
    await using folder = await mkdtempDisposable(join(tmpdir(), "bench-"));
    const [homeDir, projectRoot] = ["home", "shop"].map((name) => join(folder.path, name)) as [string, string];
    for (const path of [homeDir, projectRoot]) mkdirSync(path);
    writeFileSync(join(homeDir, ".profile"), "");
    createRepositories(projectRoot, REPOSITORIES);

    // HOME and homeDir name the same new folder, so code that reads either one finds the same
    // home.
    const service = createDesktopLocalPrepService({
      controlPlaneClient: createTestInitJobService(),
      env: { ...process.env, HOME: homeDir },
      homeDir,
      ...createTestScans(),
    });
    const repo = { repoRoot: projectRoot, projectId: "shop-1", alias: "shop" };
    await service.initializeLocalPrep({ repo });
    const { setupReviewState } = await service.skipLocalPrepScans({ repo });
    // The approval is made on copies of the sections, once, and every run hands in the same
    // approved state.
    const sections = setupReviewState!.sections.map((section) => ({ ...section, status: "approved" }));
    const approved = {
      approvedSetupPlan: setupReviewState!.setupPlan,
      setupReviewState: { ...setupReviewState, sections },
    };
    let byHand = 0;
    return await compareWork(
      RUNS,
      async () => {
        const { phase } = await service.prepareBundle({ repo, ...approved });
        // Without this check, a preparation that stopped early would count as a fast one.
        if (phase !== "bundle_prepared") throw new Error(`The bundle isn't ready: ${phase}`);
      },
      async () => {
        // Each run gets a new folder, by-hand-0, then by-hand-1, because mkdir fails on one that
        // exists.
        const output = join(folder.path, `by-hand-${byHand++}`);
        mkdirSync(output);
        const args = ["-ec", PACK_BY_HAND, "sh", output];
        const child = spawn("sh", args, { cwd: projectRoot, stdio: ["ignore", "ignore", "inherit"] });
        await once(child, "close");
      },
    );
  },
};
