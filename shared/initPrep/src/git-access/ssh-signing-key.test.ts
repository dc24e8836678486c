import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSigningProject } from "../testing/create-signing-project.ts";
import { getPrivateKeyProtection } from "./ssh-private-key.ts";
import { inspectSshSigningKey } from "./ssh-signing-key.ts";

test("SSH keys can be copied when both halves are there and no passphrase is needed", async () => {
  const { addSshKey, homeDir, root, run } = createSigningProject();
  const inspect = (signingKey: string) => inspectSshSigningKey({ signingKey, homeDir, repoRoot: root });
  const open = addSshKey("open");
  const locked = addSshKey("locked", "secret");
  const publicKey = readFileSync(`${open}.pub`, "utf8").trim();
  expect(await inspect("~/.ssh/open.pub")).toEqual({
    keyType: "ssh-ed25519",
    fingerprint: run("ssh-keygen", "-lf", open).split(" ")[1],
    publicKey,
    publicKeyPath: `${open}.pub`,
    privateKeyPath: open,
    copyAvailability: {
      ...{ available: true, material: "ssh_key", sourcePaths: [open, `${open}.pub`] },
      ...{ passphraseProtected: false, reason: null, detail: null },
    },
  });
  expect(await inspect(open)).toEqual(await inspect("~/.ssh/open.pub"));

  writeFileSync(join(root, "alone.pub"), publicKey);
  writeFileSync(join(root, "half"), readFileSync(open));
  writeFileSync(join(root, "empty"), "");
  writeFileSync(join(root, "token.pub"), "sk-ssh-ed25519@openssh.com AAAA mira\n");
  run("mkfifo", join(root, "pipe"));
  const reasons = {
    [locked]: "passphrase_protected_ssh_key",
    [publicKey]: "ssh_agent_only",
    "alone.pub": "ssh_agent_only",
    "token.pub": "ssh_fido_key",
    half: "invalid_ssh_signing_key",
    empty: "missing_ssh_signing_key_file",
    pipe: "missing_ssh_signing_key_file",
    "no/such/file": "missing_ssh_signing_key_file",
  };
  const found = Object.keys(reasons).map(async (signingKey) => {
    const key = await inspect(signingKey);
    return [signingKey, typeof key === "string" ? key : key.copyAvailability.reason];
  });
  expect(Object.fromEntries(await Promise.all(found))).toEqual(reasons);
});

test.each([
  ["-----BEGIN ENCRYPTED PRIVATE KEY-----", true],
  ["-----BEGIN RSA PRIVATE KEY-----\r\nProc-Type: 4,ENCRYPTED\r\n", true],
  ["-----BEGIN EC PRIVATE KEY-----\nMHc=", false],
  ["-----BEGIN OPENSSH PRIVATE KEY-----\nMHc=\n-----END OPENSSH PRIVATE KEY-----", null],
  ["PuTTY-User-Key-File-3: ssh-ed25519", null],
])("tells whether a private key has a passphrase: %j", (text, expected) => {
  expect(getPrivateKeyProtection(text)).toBe(expected);
});
