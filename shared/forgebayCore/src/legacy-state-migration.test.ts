/*
 * Checks how state from the shared folder is copied into the folder of an account. Each test gets
 * a fresh home directory, fills the old folder with write, calls migrate and inspects the report
 * or the files. The tests cover which projects may be copied, who gets the keys, and what happens
 * with failures, sockets and links. Several call migrate twice, because the second run depends on
 * what the first one left in the same home directory.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createForgebayAccountScope, resolveForgebayAccountDir } from "./account-scope.ts";
import { type LegacyStateMigration, migrateLegacyForgebayLocalState } from "./legacy-state-migration.ts";
import { resolveForgebayDir } from "./state-directory.ts";

const accountScope = createForgebayAccountScope({ viewerUserId: "a" });
let homeDir: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "orvane-migration-"));
});
afterEach(() => rmSync(homeDir, { recursive: true }));

/**
 * Takes a path relative to the old state folder. Strings are written as they are, which allows
 * broken JSON, and other values as JSON.
 */
function write(path: string, content: unknown = {}) {
  const file = join(resolveForgebayDir(homeDir), path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
}
/**
 * The options come last, so a test can replace the account.
 */
const migrate = (options: Partial<LegacyStateMigration> = {}) =>
  migrateLegacyForgebayLocalState({ accountScope, homeDir, ...options });

test("a local project is copied whole and once, with a stamp of its owner", async () => {
  write("projects/p1/box.json", { fingerprint: "f", alias: "Shop" });
  symlinkSync("box.json", join(resolveForgebayDir(homeDir), "projects/p1/link"));
  // The list yields a single result: " p1 " repeats "p1" once trimmed, and the blank, the missing
  // folder and the two paths that aren't plain folder names are left out of the report.
  const { projects } = await migrate({ projectIds: ["p1", " p1 ", "", "gone", "../p1", "."] });
  expect(projects).toEqual([{ projectId: "p1", migrated: true, skippedReason: null, remoteBacked: false }]);
  const copy = join(resolveForgebayAccountDir({ accountScope, homeDir }), "projects/p1");
  // The link keeps its relative target, so in the copy it leads to the copied box.json and not
  // back to the old one.
  expect(readlinkSync(join(copy, "link"))).toBe("box.json");
  expect(JSON.parse(readFileSync(join(copy, "account-owner.json"), "utf8")).ownerKey).toBe(accountScope.ownerKey);

  // Without projectIds, the projects found in the old folder are taken. The existing copy is
  // reported and not replaced.
  const again = await migrate();
  expect(again.projects).toMatchObject([{ migrated: false, skippedReason: "account_project_already_exists" }]);
});

// Signs that don't count are "E2B" in capitals, a blank canonical, a file that isn't valid JSON,
// and checkpoints that are an array instead of a record.
test.each([
  ["box.json", { canonical: "x" }, true],
  ["box.json", { backendJob: { providerState: { instanceId: "i" } } }, true],
  ["box.json", { computeProvider: "E2B", canonical: " " }, false],
  ["box.json", "{", false],
  ["init-state.json", { steps: { instanceCreated: true } }, true],
  ["init-state.json", { checkpoints: [] }, false],
  ["desktop-init/desktop-prep-state.json", { backendJob: { jobId: "j" } }, true],
])("a project with %s %j may have a machine: %s", async (file, content, remoteBacked) => {
  write(`projects/p1/${file}`, content);
  // No validator is passed here, so a project that may have a machine is skipped, while a local
  // one needs no validation.
  const skippedReason = remoteBacked ? "remote_backed_project_requires_validation" : null;
  expect((await migrate()).projects).toEqual([
    { projectId: "p1", migrated: !remoteBacked, skippedReason, remoteBacked },
  ]);
});

// A bare false and an object with migrate set to false both prevent the copy, but are reported
// with different reasons.
test.each([
  [true, null],
  [false, "remote_backed_project_not_validated"],
  [{ migrate: false } as const, "project_not_validated"],
])("a project that may have a machine is copied only if the validator agrees: %j", async (answer, skippedReason) => {
  // The canonical value makes the project one that may have a machine. Otherwise the validator's
  // answer wouldn't be put to the test.
  write("projects/p1/box.json", { canonical: "x" });
  expect((await migrate({ validateProject: async () => answer })).projects).toMatchObject([{ skippedReason }]);
});

test("keys go to the first account only", async () => {
  write("ssh/id", "key");
  // The other two flags are false because no such state was written.
  expect(await migrate()).toMatchObject({ sshMigrated: true, codexMigrated: false, registryMigrated: false });
  expect(await migrate()).toMatchObject({ sshMigrated: false });
  // The old keys still lie in the shared folder, but a second account must not get them, not even
  // as an empty folder.
  const other = createForgebayAccountScope({ viewerUserId: "b" });
  expect(await migrate({ accountScope: other })).toMatchObject({ sshMigrated: false });
  expect(existsSync(join(resolveForgebayAccountDir({ accountScope: other, homeDir }), "ssh"))).toBe(false);
});

test("a copy that breaks off leaves nothing behind, so the next one completes it", async () => {
  write("projects/p1/box.json");
  // Creates a folder where the owner's stamp belongs, so writing the stamp fails with EISDIR.
  write("projects/p1/account-owner.json/in-the-way");
  await expect(migrate()).rejects.toThrow("EISDIR");
  const accountDir = resolveForgebayAccountDir({ accountScope, homeDir });
  // A half-finished "p1" here would be taken for an existing account project by the next run and
  // never be completed.
  expect(readdirSync(accountDir, { recursive: true })).toEqual(["projects"]);
  rmSync(join(resolveForgebayDir(homeDir), "projects/p1/account-owner.json"), { recursive: true });
  expect((await migrate()).projects).toMatchObject([{ migrated: true }]);
});

test("a left-over socket does not stop a copy", async () => {
  write("ssh/id", "key");
  const server = createServer();
  // The server stays open during the copy because closing it removes the socket file, and the test
  // would then prove nothing.
  await new Promise<void>((resolve) => server.listen(join(resolveForgebayDir(homeDir), "ssh/agent"), resolve));
  expect(await migrate()).toMatchObject({ sshMigrated: true });
  server.close();
});

test("a folder that is a link is copied, so that old and new state stay apart", async () => {
  write("elsewhere/box.json");
  const stateDir = resolveForgebayDir(homeDir);
  mkdirSync(join(stateDir, "projects"));
  symlinkSync("../elsewhere", join(stateDir, "projects/p1"));
  expect((await migrate({ projectIds: ["p1"] })).projects).toMatchObject([{ migrated: true }]);
  // Had the link itself been copied, the owner's stamp would have been written through it and
  // would show up in this old folder.
  expect(readdirSync(join(stateDir, "elsewhere"))).toEqual(["box.json"]);
});
