import { expect, test } from "vitest";
import { createAggregateRepoPayloadState } from "./aggregate-repo-payload-state.ts";
import { type BundleByteCategories, buildDesktopInitBundleInventory } from "./bundle-inventory.ts";
import { createBundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { compareInventoryItems, createInventoryLeaf } from "./inventory-leaf.ts";

test("the inventory lists only the largest files, but counts all of them", () => {
  const accumulator = createBundleInventoryCategoryAccumulator({ category: "untracked_files", maxCapturedLeaves: 40 });
  // Unsorted sizes, each used several times.
  const files = Array.from({ length: 500 }, (_, index) => ({
    path: `${index}.txt`,
    sizeBytes: ((index * 37) % 101) + 1,
  }));
  for (const file of files) accumulator.addInventoryFile(file);
  const expected = files.map((file) => createInventoryLeaf({ kind: "file", ...file })!).sort(compareInventoryItems);
  const total = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);

  const category = accumulator.toInventoryCategory();
  expect(category.items.map(({ label }) => label)).toEqual(expected.slice(0, 40).map(({ label }) => label));
  expect(category).toMatchObject({
    totalSizeBytes: total,
    totalFileCount: 500,
    omittedFileCount: 460,
    omittedSizeBytes: total - category.capturedSizeBytes,
  });
});

test("empty files and invalid sizes aren't counted", () => {
  const accumulator = createBundleInventoryCategoryAccumulator({ category: "agent_config" });
  for (const sizeBytes of [0, -1, Number.NaN, Number.POSITIVE_INFINITY, 0.5, 10.9]) {
    accumulator.addInventoryFile({ path: "file", sizeBytes });
  }
  expect(accumulator.toInventoryCategory()).toMatchObject({
    totalFileCount: 1,
    totalSizeBytes: 10,
    omittedSizeBytes: null,
  });
});

test("files are grouped by the folders in their paths", () => {
  const accumulator = createBundleInventoryCategoryAccumulator({ category: "setup_artifacts" });
  accumulator.addInventoryFile({ path: "/a/b/c.txt", sizeBytes: 5 });
  accumulator.addInventoryFile({ path: "a\\d.txt", sizeBytes: 7 });
  accumulator.addInventoryFile({ path: "a", sizeBytes: 1, label: "Banana" });
  accumulator.addInventoryFile({ path: "a/", sizeBytes: 1, label: "apple" });

  const { items } = accumulator.toInventoryCategory();
  expect(items.map(({ id, label }) => [id, label])).toEqual([
    ["setup_artifacts:dir:a", "a/"],
    ["setup_artifacts:file:a:2", "apple"],
    ["setup_artifacts:file:a:3", "Banana"],
  ]);
  expect(items[0]).toMatchObject({
    sizeBytes: 12,
    directFileCount: 1,
    descendantFileCount: 2,
    children: [
      { label: "d.txt", path: "a/d.txt", sizeBytes: 7 },
      { label: "b/", path: "a/b", children: [{ label: "c.txt" }] },
    ],
  });
});

test("the whole inventory has every category, with measured totals where there are any", () => {
  const nothing = { inventoryAccumulator: null, inventoryLeaves: [] };
  const repoPayloads = createAggregateRepoPayloadState();
  repoPayloads.dirtyInventoryAccumulator.addInventoryFile({ kind: "patch", path: "staged.patch", sizeBytes: 3 });
  const bytes = { committedGitBytes: 90, gitMetadataBytes: 10 } as BundleByteCategories;
  const inventory = buildDesktopInitBundleInventory({
    categories: bytes,
    database: nothing,
    globalGitConfigBytes: 8,
    repoPayloads,
    setupArtifacts: nothing,
  });
  expect(inventory.categories.map((each) => [each.category, each.totalSizeBytes, each.totalFileCount])).toEqual([
    ["repository", 100, 1],
    ["git_lfs_worktree", 0, 0],
    ["dirty_changes", 3, 1],
    ["untracked_files", 0, 0],
    ["setup_artifacts", 0, 0],
    ["database_dumps", 0, 0],
    ["agent_config", 0, 0],
    ["agent_thread_history", 0, 0],
  ]);
});
