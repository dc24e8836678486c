/*
 * Exercises account identity, the deployment file, the metadata file and the path rules through
 * the one module that exports them together. A fresh temporary folder for each test serves as home
 * directory or repository root and is deleted afterwards, so real files can be written without
 * touching the user's own state.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  createForgebayAccountScope,
  readForgebayAccountActiveConvexTarget,
  resolveForgebayAccountDir,
  resolveForgebayAccountGitSigningDir,
  resolveForgebayAccountMetadataPath,
  resolveForgebayAccountProjectDir,
  writeForgebayAccountMetadata,
} from "./account-scope.ts";

let homeDir: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "orvane-account-"));
});
afterEach(() => rmSync(homeDir, { recursive: true }));

test("a user has one owner key and one account for each deployment", () => {
  // The padded id must count as "user1", and the blank e-mail as none.
  const main = createForgebayAccountScope({ viewerUserId: " user1 ", email: "  " });
  // The literal account key pins the hashed text, `main:user:user1`. A change to that format would
  // give existing users a different folder.
  expect(main).toEqual({
    version: 1,
    namespace: "main",
    accountKey: "b5e8e6e0e51b834d32903a8df6f6b9beb8ec9ee25402bb3f60dd2b548cbb0725",
    ownerKey: expect.stringMatching(/^[0-9a-f]{64}$/),
    email: null,
  });
  // The explicit target wins over `previewDeploymentName`, and its name is trimmed before it
  // enters the namespace. The owner key stays the same because the namespace isn't part of its
  // input.
  const preview = createForgebayAccountScope({
    viewerUserId: "user1",
    activeConvexTarget: { mode: "preview", deploymentName: " otter " },
    previewDeploymentName: "ignored",
  });
  expect(preview).toMatchObject({ namespace: "preview:otter", ownerKey: main.ownerKey });
  expect(preview.accountKey).not.toBe(main.accountKey);
  expect(() => createForgebayAccountScope({ viewerUserId: " " })).toThrow("requires a viewer user id");
});

test.each([
  [undefined, null],
  ['{"mode":" preview ","deploymentName":" otter ","other":1}', { mode: "preview", deploymentName: "otter" }],
  ['{"mode":"production"}', "Unsupported active Convex target mode for account scope: production."],
  ["{}", "Unsupported active Convex target mode for account scope: (empty)."],
  ["[]", "Active Convex target must be an object."],
  ['{"mode":"preview"}', "Forgebay preview account scope requires a Convex preview deployment name."],
  ["{", "JSON"],
])("reads the file that names the deployment, or refuses it: %s", async (text, expected) => {
  // For undefined no file is written, which covers the case of a repository without a target.
  if (text !== undefined) writeFileSync(join(homeDir, ".convex-target.json"), text);
  const target = readForgebayAccountActiveConvexTarget({ repoRoot: homeDir });
  // An expected string is a part of the error message. `toThrow` looks for a substring, so "JSON"
  // is enough to recognise the parser's own error whatever its exact wording.
  if (typeof expected === "string") await expect(target).rejects.toThrow(expected);
  else expect(await target).toEqual(expected);
});

test("an account's metadata file is replaced as a whole, and only its owner can read it", async () => {
  const accountScope = createForgebayAccountScope({ viewerUserId: "user1", email: " me@orvane.example " });
  const folder = resolveForgebayAccountDir({ accountScope, homeDir });
  // The folder starts out readable by others, so the check for 0o700 below proves that an existing
  // folder's mode is tightened too.
  mkdirSync(folder, { recursive: true, mode: 0o755 });
  await writeForgebayAccountMetadata({ accountScope, homeDir });
  // The second write meets an existing file. The listing after it shows that no temporary file is
  // left beside the result.
  await writeForgebayAccountMetadata({ accountScope, homeDir });
  expect(readdirSync(folder)).toEqual(["account.json"]);
  const path = resolveForgebayAccountMetadataPath({ accountScope, homeDir });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ layoutVersion: 1, email: "me@orvane.example" });
  // The mask keeps the permission bits and removes the file type, which `mode` also contains.
  expect([statSync(folder).mode & 0o777, statSync(path).mode & 0o777]).toEqual([0o700, 0o600]);
});

test("account paths stay inside the state directory", () => {
  const accountScope = { accountKey: "0123456789abcdef0123" };
  expect(resolveForgebayAccountGitSigningDir({ accountScope, homeDir: "/h" })).toBe(
    "/h/.forgebay-dev/gs/a/0123456789abcdef",
  );
  // Joined without a check, "../x" would climb out of the projects folder.
  expect(() => resolveForgebayAccountProjectDir({ accountScope, homeDir, projectId: "../x" })).toThrow("plain folder");
});
