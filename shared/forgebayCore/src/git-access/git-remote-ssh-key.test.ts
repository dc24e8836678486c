/*
 * Tests the SSH key and the hosts file with real files and the real ssh-keygen, in a new home for
 * each test. Besides the first use, the tests cover concurrent calls and content that has to be
 * refused without changing it.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { resolveForgebayDir } from "../state-directory.ts";
import { loadGitRemoteSshHostsState, recordGitRemoteSshHostVerification } from "./git-remote-ssh-hosts.ts";
import { ensureGitRemoteSshKey, extractGitRemoteSshKeyData } from "./git-remote-ssh-key.ts";

const accountScope = { accountKey: "a".repeat(64) };
let homeDir: string;
let folder: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "ssh-"));
  folder = join(resolveForgebayDir(homeDir), "accounts", accountScope.accountKey, "ssh");
});
afterEach(() => rmSync(homeDir, { recursive: true, force: true }));

const readMode = (path: string) => statSync(path).mode & 0o777;

test("concurrent calls share one new key pair, which ssh accepts", async () => {
  // Made with looser permissions, so that the 0o700 below shows that an existing folder is
  // tightened too.
  mkdirSync(folder, { recursive: true, mode: 0o755 });
  const uses = Array.from({ length: 4 }, () => ensureGitRemoteSshKey({ accountScope, homeDir }));
  const [key, ...others] = await Promise.all(uses);
  expect(others).toEqual([key, key, key]);
  const { privateKeyPath, publicKeyPath, publicKey, publicKeyFingerprint } = key!;
  expect([folder, privateKeyPath, publicKeyPath].map(readMode)).toEqual([0o700, 0o600, 0o644]);
  expect(publicKey).toMatch(new RegExp(`^ssh-ed25519 \\S+ forgebay-git@${hostname()}$`));
  expect(execFileSync("ssh-keygen", ["-lf", privateKeyPath], { encoding: "utf8" })).toContain(publicKeyFingerprint);
  // `-y` derives the public key from the private one, so equal lines show that the two files
  // belong together. With the empty `-P`, a key that had a passphrase would fail here instead of
  // asking for it.
  expect(execFileSync("ssh-keygen", ["-y", "-P", "", "-f", privateKeyPath], { encoding: "utf8" }).trim()).toBe(
    publicKey,
  );
});

test("half a key pair is left alone", async () => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "git_remote_ed25519.pub"), "");
  await expect(ensureGitRemoteSshKey({ accountScope, homeDir })).rejects.toThrow(
    "Incomplete git remote SSH keypair at",
  );
  // A new private key wouldn't match the public file that is already there, so none may be made.
  expect(existsSync(join(folder, "git_remote_ed25519"))).toBe(false);
});

// The last case starts with a well-formed line, but the pattern has to match the whole text, and
// nothing after the key may be a line break.
test.each([
  [" \n", "Git remote SSH public key is empty."],
  ["ssh-rsa AAAA", "Git remote SSH public key is malformed."],
  ["ssh-ed25519 AAAA\nssh-ed25519", "Git remote SSH public key is malformed."],
])("refuses the public key %j", (line, message) => {
  expect(() => extractGitRemoteSshKeyData(line)).toThrow(message);
});

test("keeps all hosts that are recorded at the same time, each with the time of its first record", async () => {
  const place = { accountScope, homeDir };
  // The first name has spaces and capitals, yet the later call with `git.example` has to find its
  // record.
  const [first] = await Promise.all(
    [" Git.Example ", "other.example"].map((host) => recordGitRemoteSshHostVerification(host, place)),
  );
  const again = await recordGitRemoteSshHostVerification("git.example", place);
  expect(again.addedAt).toBe(first!.addedAt);
  const { hosts } = await loadGitRemoteSshHostsState(place);
  expect(Object.keys(hosts)).toEqual(["git.example", "other.example"]);
  expect(hosts["git.example"]).toEqual(again);
  expect(readMode(join(folder, "git_remote_hosts.json"))).toBe(0o600);
  // The two key files and the hosts file: no draft or temporary file stays behind.
  expect(readdirSync(folder)).toHaveLength(3);
});

// A wrong version is blamed on the file, an empty record on its host.
test.each([
  ['{"version":2,"hosts":{}}', "Invalid git remote SSH host metadata in"],
  ['{"version":1,"hosts":{"A.example":{}}}', "Invalid git remote SSH host record for A.example in"],
])("a hosts file with invalid content is left as it is: %s", async (content, message) => {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "git_remote_hosts.json");
  writeFileSync(path, content);
  await expect(recordGitRemoteSshHostVerification("git.example", { accountScope, homeDir })).rejects.toThrow(message);
  expect(readFileSync(path, "utf8")).toBe(content);
});
