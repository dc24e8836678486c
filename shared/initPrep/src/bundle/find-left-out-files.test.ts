/*
 * Runs the search for unticked files on real temporary projects and asks the result about single
 * paths. A path counts as unticked if the reviewed plan lists it and the approved plan doesn't.
 * The tests cover renamed files, a folder that encloses the project, and two Unicode spellings of
 * one name.
 */
import { readdirSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { identifyReviewedFiles } from "../plan/reviewed-files.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import { findLeftOutFiles } from "./find-left-out-files.ts";

const toEntry = (path: string) => ({ path, description: "" });

test.each([
  ["the file", "web/key.json", "web/old.json", "web/old.json"],
  ["its folder", "web/keys", "web/old", "web/old/a.pem"],
  ["the repository", "web", "site", "site/keys/a.pem"],
])("what is unticked stays left out when %s gets another name", async (_name, from, to, secret) => {
  const { root: projectRoot, write } = createTestProject();
  const files = { "web/key.json": "1", "web/keys/a.pem": "2", "web/ticked.json": "3" };
  write(files);
  const place = { homeDir: join(projectRoot, "home"), projectRoot };
  const reviewedPlan = createTestSetupPlan({ secretFiles: Object.keys(files).map(toEntry) });
  const approvedPlan = createTestSetupPlan({ secretFiles: [toEntry("web/ticked.json")] });
  const setup = { projectLayout: { projectRoot }, setupPlan: reviewedPlan };
  // Has to come before the renaming: it records which file each reviewed path stood for, and a
  // later mismatch is what reveals a move.
  const first = identifyReviewedFiles(setup);
  renameSync(join(projectRoot, from), join(projectRoot, to));
  // Identifies the files again, as a new scan of another section of the review does.
  const reviewedFiles = identifyReviewedFiles({ ...setup, known: first });
  // Puts new files at the old names. They get their answer by path, whatever happened to the
  // earlier files.
  write({ "web/key.json": "new", "web/ticked.json": "new" });

  const leftOut = await findLeftOutFiles({ ...place, approvedPlan, reviewedFiles, reviewedPlan });
  const has = (path: string) => leftOut.has(join(projectRoot, path));
  // The moved secret is recognized by its identity and "web/key.json" by its path.
  // "web/ticked.json" is in both plans, and the approved one is applied last. "web/other.json" has
  // no decision, so the search climbs to the project root, which travels.
  expect([secret, "web/key.json", "web/ticked.json", "web/other.json"].map(has)).toEqual([true, true, false, false]);
});

test("unticking a folder around the project doesn't leave out the project's files", async () => {
  const { root, write } = createTestProject();
  const projectRoot = join(root, "home/shop");
  write({ "home/shop/key.pem": "1", "home/notes": "2" });
  const leftOut = await findLeftOutFiles({
    approvedPlan: createTestSetupPlan(),
    homeDir: join(root, "home"),
    projectRoot,
    reviewedPlan: createTestSetupPlan({ extraArtifacts: [toEntry("~/")], secretFiles: [toEntry("key.pem")] }),
  });
  // The nearest decision wins. "home/notes" climbs to the unticked "home", "app.js" stops at the
  // project root before that, and "key.pem" was unticked itself.
  const paths = ["home/notes", "home/shop/app.js", "home/shop/key.pem"];
  expect(paths.map((path) => leftOut.has(join(root, path)))).toEqual([true, false, true]);
});

test("on a Mac, a name that the Finder has written matches git's spelling of it", async () => {
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "darwin" });
  // Registered before the first step that can fail, so that later tests get the real platform back
  // in any case.
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: platform }));
  const { root: projectRoot, write } = createTestProject();
  // The first spelling is "u" followed by a combining mark, the second a single character. They
  // look alike but differ as strings.
  const [finder, git] = ["Schl\u0075\u0308ssel/a.pem", "Schl\u00fcssel/a.pem"];
  write({ [finder]: "1" });
  const leftOut = await findLeftOutFiles({
    approvedPlan: createTestSetupPlan(),
    homeDir: join(projectRoot, "home"),
    projectRoot,
    reviewedPlan: createTestSetupPlan({ secretFiles: [toEntry(finder)] }),
  });
  expect([finder, git].map((path) => leftOut.has(join(projectRoot, path)))).toEqual([true, true]);

  const destinationPath = join(projectRoot, "bundle");
  const copyEntry = createEntryCopier({
    destinationPath,
    inventoryAccumulator: null,
    inventoryDisplayPath: "",
    inventoryKind: "file",
  });
  copyEntry({ path: join(projectRoot, finder), relativePath: finder });
  // The copy has to arrive under git's spelling although its source and relative path use the
  // other one.
  expect(readdirSync(destinationPath)).toEqual([dirname(git)]);
});
