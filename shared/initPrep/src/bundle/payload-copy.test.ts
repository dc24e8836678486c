import { execFileSync } from "node:child_process";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createBundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { copyPathIntoRoot } from "./copy-path-into-root.ts";
import { copyPathWithRepoPayloadExclusions } from "./copy-path-with-repo-payload-exclusions.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import { directorySize } from "./directory-size.ts";
import { createProjectPayloadOwnership, createRepoPayloadOwnership } from "./payload-ownership.ts";

const APPLE_DOUBLE_HEADER = "\0\u0005\u0016\u0007\0\u0002\0\0";

function createFolders() {
  const { root, write } = createTestProject();
  write({
    "source/docs/guide/intro.md": "0123456789",
    "source/docs/._notes": "ours",
    "source/docs/._intro.md": APPLE_DOUBLE_HEADER,
    "source/docs/dist/app.js": "built",
    "source/dist/app.js": "built",
    "source/windows\\name": "odd",
  });
  mkdirSync(join(root, "source/docs/empty"));
  symlinkSync("/gone", join(root, "source/docs/guide/away"));
  symlinkSync("loop", join(root, "source/docs/guide/loop"));
  return { root, sourceRoot: join(root, "source"), destinationRoot: join(root, "copy") };
}

function listFiles(folder: string): string[] {
  return (readdirSync(folder, { recursive: true }) as string[]).sort();
}

test("copies links as links, and leaves out pipes, sockets and files with ignored names", async () => {
  const { destinationRoot, sourceRoot } = createFolders();
  execFileSync("mkfifo", [join(sourceRoot, "docs/pipe")]);
  const server = createServer().listen(join(sourceRoot, "docs/socket"));
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once("listening", resolve));

  const inventoryAccumulator = createBundleInventoryCategoryAccumulator({ category: "untracked_files" });
  const copy = (relativePath: string) =>
    copyPathIntoRoot({ sourceRoot, destinationRoot, relativePath, inventoryAccumulator });
  expect(await copy("/docs")).toBe(10 + "ours".length + "/gone".length + "loop".length);
  expect(await copy("windows\\name")).toBe(3);
  // Of a folder with an ignored name, only the folder itself is copied.
  expect(await copy("dist")).toBe(0);
  expect(await copy("dist/../docs/guide/intro.md")).toBe(10);

  expect(listFiles(destinationRoot)).toEqual([
    "dist",
    "docs",
    "docs/._notes",
    "docs/empty",
    "docs/guide",
    "docs/guide/away",
    "docs/guide/intro.md",
    "docs/guide/loop",
    "windows\\name",
  ]);
  expect(readlinkSync(join(destinationRoot, "docs/guide/away"))).toBe("/gone");
  expect(readFileSync(join(destinationRoot, "docs/guide/intro.md"), "utf8")).toBe("0123456789");
  expect(lstatSync(join(destinationRoot, "docs")).mode & 0o777).toBe(0o700);
  expect(directorySize(destinationRoot)).toBe(26);
  expect(inventoryAccumulator.toInventoryCategory()).toMatchObject({ totalFileCount: 6, totalSizeBytes: 36 });
});

test.each(["..", "../x", "a/../../x", "a\\..\\..\\x", "", "/"])(
  "refuses a path that isn't below the root: %j",
  async (path) => {
    const { destinationRoot, sourceRoot } = createFolders();
    await expect(copyPathIntoRoot({ sourceRoot, destinationRoot, relativePath: path })).rejects.toThrow(
      `Unsafe relative path in desktop init bundle: ${path}`,
    );
    expect(existsSync(destinationRoot)).toBe(false);
  },
);

test("copying a folder fails if a file in it has a name that isn't Unicode", async () => {
  const { destinationRoot, sourceRoot } = createFolders();
  writeFileSync(Buffer.from(join(sourceRoot, "docs/gr\xfcn.txt"), "latin1"), "");
  await expect(copyPathIntoRoot({ sourceRoot, destinationRoot, relativePath: "docs" })).rejects.toThrow(
    '"gr\ufffdn.txt" has a name that isn\'t Unicode.',
  );
});

test("writes nothing through a copied link", () => {
  const { destinationRoot, root, sourceRoot } = createFolders();
  const target = { inventoryAccumulator: null, inventoryDisplayPath: "", inventoryKind: "file" } as const;
  const copyEntry = createEntryCopier({ ...target, destinationPath: destinationRoot });
  const [file, link] = [join(sourceRoot, "docs/guide/intro.md"), join(sourceRoot, "Docs")];
  symlinkSync(join(root, "target"), link);
  mkdirSync(join(root, "target"));
  // On a disk that ignores case, "Docs" and "docs" have the same place.
  copyEntry({ path: link, relativePath: "docs" });
  expect(() => copyEntry({ path: file, relativePath: "docs/intro.md" })).toThrow("has a link in the place of");
  const copyFolder = createEntryCopier({ ...target, destinationPath: join(destinationRoot, "docs") });
  expect(() => copyFolder({ path: file, relativePath: "intro.md" })).toThrow("has a link in the place of");
  rmSync(join(root, "target"), { recursive: true });
  expect(() => copyEntry({ path: file, relativePath: "docs" })).toThrow("EEXIST");
  expect(existsSync(join(root, "target"))).toBe(false);
});

test("what another payload holds isn't copied again", async () => {
  const { destinationRoot, sourceRoot } = createFolders();
  const repoPayloadOwnership = createRepoPayloadOwnership();
  for (const path of ["guide", "._notes", "../out"]) repoPayloadOwnership.add(path);
  const project = createProjectPayloadOwnership();
  project.addRepoOwnership({ repoPayloadOwnership, repoRelPath: "docs" });

  const copy = (ownership: Pick<typeof project, "has">, name: string) =>
    copyPathWithRepoPayloadExclusions({
      sourcePath: join(sourceRoot, "docs"),
      sourceRoot: join(sourceRoot, "docs"),
      destinationPath: join(destinationRoot, name),
      repoTargetPath: "docs/",
      repoPayloadOwnership: ownership,
      inventoryAccumulator: null,
      inventoryDisplayPath: "docs",
      inventoryKind: "setup_artifact",
    });
  // In the project's ownership, a folder owns everything below it. In a repository's, it doesn't.
  expect(await copy(project, "none")).toEqual({ copied: false, sizeBytes: 0 });
  expect(existsSync(destinationRoot)).toBe(false);
  const exact = createRepoPayloadOwnership();
  for (const path of ["docs/guide", "docs/guide/intro.md"]) exact.add(path);
  expect(await copy(exact, "some")).toEqual({ copied: true, sizeBytes: 13 });
  expect(listFiles(join(destinationRoot, "some"))).toEqual(["._notes", "guide", "guide/away", "guide/loop"]);
});
