import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import {
  deleteEditableSetupFile,
  deriveEditableSetupFileStagingId,
  EDITABLE_SETUP_FILE_MAX_BYTES,
  type EditableSetupFile,
  pruneEditableSetupFilesByKind,
  readEditableSetupFileContents,
  snapshotEditableSetupFile,
  writeEditableSetupFileContents,
} from "./editable-setup-files.ts";

function createStaging() {
  const { root, write } = createTestProject();
  const stagingDir = join(root, "env-staging");
  const file = (sourcePath: string): EditableSetupFile & { sourcePath: string } => ({
    id: deriveEditableSetupFileStagingId({ namespace: "repo", sourcePath }),
    kind: "env",
    sourcePath: join(root, sourcePath),
    stagingDir,
  });
  return { file, root, stagingDir, write };
}

test("the person edits a private copy, which only a reset replaces", async () => {
  const { file, root, stagingDir, write } = createStaging();
  write({ ".env": "A=1\n" });
  mkdirSync(stagingDir);
  chmodSync(stagingDir, 0o755);
  const env = file(".env");
  expect(await snapshotEditableSetupFile(env)).toBe(true);
  await writeEditableSetupFileContents({ ...env, content: "A=ü\n" });
  write({ ".env": "A=2\n" });
  expect(await snapshotEditableSetupFile(env)).toBe(true);
  expect(await readEditableSetupFileContents(env)).toBe("A=ü\n");
  expect(readFileSync(join(root, ".env"), "utf8")).toBe("A=2\n");
  const [copy, ...others] = readdirSync(stagingDir);
  expect([copy, others]).toEqual([`${env.id}.env`, []]);
  expect([stagingDir, join(stagingDir, copy!)].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);

  expect(await snapshotEditableSetupFile({ ...env, force: true })).toBe(true);
  expect(await readEditableSetupFileContents(env)).toBe("A=2\n");
  expect(await snapshotEditableSetupFile({ ...env, sourcePath: join(root, "gone"), force: true })).toBe(false);
  expect(await readEditableSetupFileContents(env)).toBe("A=2\n");
  await deleteEditableSetupFile(env);
  await deleteEditableSetupFile(env);
  expect(readdirSync(stagingDir)).toEqual([]);
});

test("only texts of a size that can be edited are copied", async () => {
  const { file, root, stagingDir, write } = createStaging();
  const limit = EDITABLE_SETUP_FILE_MAX_BYTES;
  write({ full: "x".repeat(limit), over: "x".repeat(limit + 1) });
  symlinkSync("full", join(root, "link"));
  symlinkSync(".", join(root, "folder-link"));
  symlinkSync("gone", join(root, "dangling"));
  symlinkSync("loop", join(root, "loop"));
  const snapshot = (name: string) => snapshotEditableSetupFile(file(name));
  for (const name of ["over", "gone", "full/part", "env-staging/..", ".", "folder-link", "dangling", "loop"]) {
    expect(await snapshot(name), name).toBe(false);
  }
  expect(existsSync(stagingDir)).toBe(false);
  expect(await snapshot("full")).toBe(true);
  expect(await snapshot("link")).toBe(true);

  const write2 = (content: string) => writeEditableSetupFileContents({ ...file("full"), content });
  await write2("é".repeat(limit / 2));
  await expect(write2("é".repeat(limit / 2 + 1))).rejects.toThrow("content exceeds the maximum size.");
  expect(await readEditableSetupFileContents(file("full"))).toHaveLength(limit / 2);
});

test.each(["../../0123abcd", "0123ABCD", "0123abc", "0123abcd/.."])("no id leads out of the folder: %s", async (id) => {
  const { file, stagingDir } = createStaging();
  const operations = [
    () => writeEditableSetupFileContents({ ...file(""), id, content: "" }),
    () => readEditableSetupFileContents({ ...file(""), id }),
    () => deleteEditableSetupFile({ ...file(""), id }),
  ];
  for (const operation of operations) {
    await expect(async () => operation()).rejects.toThrow(`Invalid editable setup file staging id: ${id}`);
  }
  expect(existsSync(stagingDir)).toBe(false);
});

test("pruning keeps copies of other kinds, those whose ids it gets, and those written meanwhile", async () => {
  const { stagingDir, write } = createStaging();
  await pruneEditableSetupFilesByKind({ kind: "env", stagingDir });
  const names = ["00000000.env", "00000001.env", "00000002.env", "00000000.shellrc", "00000000.file"];
  write(Object.fromEntries(names.map((name) => [`env-staging/${name}`, ""])));
  utimesSync(join(stagingDir, "00000000.env"), 1, 1);
  utimesSync(join(stagingDir, "00000001.env"), 1, 1);
  await pruneEditableSetupFilesByKind({ kind: "env", stagingDir, keepIds: ["00000001"], writtenBefore: 2_000 });
  expect(readdirSync(stagingDir)).toEqual(names.slice(1).sort());
  await pruneEditableSetupFilesByKind({ kind: "env", stagingDir });
  expect(readdirSync(stagingDir)).toEqual(["00000000.file", "00000000.shellrc"]);
});
