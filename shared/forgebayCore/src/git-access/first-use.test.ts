/*
 * Runs three Node processes that ask for the same SSH and OpenPGP keys in one empty home, and
 * compares the fingerprints that they print. Processes share no memory, so only what is on the
 * disk can make them agree.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { createGpgTestHome } from "../testing/create-gpg-test-home.ts";

test("programs that create the keys at the same time get the same ones", async ({ signal }) => {
  const homeDir = createGpgTestHome();
  // Full URLs, as a relative import in evaluated code would start from the working directory.
  const script = `
    import { ensureGitRemoteSshKey } from "${import.meta.resolve("./git-remote-ssh-key.ts")}";
    import { ensureGitSigningOpenPgpKey } from "${import.meta.resolve("./git-signing-openpgp-key.ts")}";
    const homeDir = ${JSON.stringify(homeDir)};
    const identity = { userName: "Mira", userEmail: "mira@example.com" };
    const [ssh, openPgp] = await Promise.all([
      ensureGitRemoteSshKey({ homeDir }),
      ensureGitSigningOpenPgpKey({ homeDir, ...identity }),
    ]);
    console.log(ssh.publicKeyFingerprint, openPgp.fingerprint);`;
  const run = () =>
    promisify(execFile)(process.execPath, ["--no-warnings", "--input-type=module", "--eval", script], {
      signal,
      killSignal: "SIGKILL",
    });
  const outputs = await Promise.all([run(), run(), run()]);
  expect(outputs[0].stdout).toMatch(/^SHA256:\S+ [0-9A-F]{40}\n$/);
  // A set keeps equal texts once: size 1 means three equal outputs.
  expect(new Set(outputs.map(({ stdout }) => stdout)).size).toBe(1);
});
