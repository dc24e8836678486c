/*
 * Tests the OpenPGP signing key with the real gpg in homes made for each test, the parser of gpg's
 * key list with a fixed text, and the record of registered keys. The first test follows one key
 * from concurrent creation to an import elsewhere, and ends by adding a second key, so its steps
 * can't be reordered.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createGpgTestHome } from "../testing/create-gpg-test-home.ts";
import {
  hasGitSigningHostVerification,
  loadGitSigningHostsState,
  recordGitSigningHostVerification,
} from "./git-signing-hosts.ts";
import {
  ensureGitSigningOpenPgpKey,
  generateOpenPgpSigningKey,
  resolveGitSigningDir,
} from "./git-signing-openpgp-key.ts";
import { parseListedOpenPgpKeys } from "./listed-openpgp-keys.ts";

const accountScope = { accountKey: "a".repeat(64) };
const readMode = (path: string) => statSync(path).mode & 0o777;

test("concurrent calls make one key, which gets all their identities", async () => {
  const place = { accountScope, homeDir: createGpgTestHome() };
  // gpg's list separates fields with colons and escapes with backslashes, so this name comes back
  // intact only if it is decoded.
  const mira = { userName: "Mira: \\ Jörg", userEmail: "mira@example.com" };
  // The third call repeats the first identity, so two are expected, not three. The name
  // `--version` must not be taken as an option of gpg.
  const keys = await Promise.all([
    ensureGitSigningOpenPgpKey({ ...place, ...mira }),
    ensureGitSigningOpenPgpKey({ ...place, userName: "--version", userEmail: "work@example.com" }),
    ensureGitSigningOpenPgpKey({ ...place, ...mira }),
  ]);
  const last = await ensureGitSigningOpenPgpKey({ ...place, ...mira });
  const { fingerprint, gpgHome } = last;
  // Without `--no-autostart`, asking would itself start an agent. Empty output means that none
  // runs any more, which can take a moment.
  const askAgent = ["--no-autostart", "GETINFO pid", "/bye"];
  const agentEnv = { ...process.env, GNUPGHOME: gpgHome };
  await vi.waitFor(() =>
    expect(execFileSync("gpg-connect-agent", askAgent, { env: agentEnv, stdio: "pipe" })).toHaveLength(0),
  );
  expect(keys.map((key) => key.fingerprint)).toEqual([fingerprint, fingerprint, fingerprint]);
  expect(last.userIds.sort()).toEqual(["--version <work@example.com>", "Mira: \\ Jörg <mira@example.com>"]);
  expect([gpgHome, dirname(gpgHome)].map(readMode)).toEqual([0o700, 0o700]);
  expect(readdirSync(gpgHome).filter((name) => name.startsWith(".generate"))).toEqual([]);

  const GNUPGHOME = join(place.homeDir, "fresh");
  mkdirSync(join(GNUPGHOME, "private-keys-v1.d"), { recursive: true, mode: 0o700 });
  const env = { ...process.env, GNUPGHOME };
  // An import into a fresh home shows that the public block is complete by itself.
  execFileSync("gpg", ["--batch", "--quiet", "--import"], { env, input: last.publicKeyBlock });
  expect(execFileSync("gpg", ["--with-colons", "--list-keys"], { encoding: "utf8", env })).toContain(fingerprint);

  // Calling the generator directly adds a second key. With two, `ensureGitSigningOpenPgpKey` has
  // to fail instead of picking one.
  await generateOpenPgpSigningKey({ gpgHome, userName: "Second", userEmail: "second@example.com" });
  await expect(ensureGitSigningOpenPgpKey({ ...place, ...mira })).rejects.toThrow(
    `Expected exactly one Orvane OpenPGP signing key in ${gpgHome}, found 2.`,
  );
});

test("makes a key even if the home's path is too long for the sockets of gpg's agent", async () => {
  const root = createGpgTestHome();
  // The path of a Unix socket has to fit into roughly 100 bytes, and this folder's name alone has
  // 100.
  const [homeDir, temporary] = [join(root, "n".repeat(100)), join(root, "t")];
  mkdirSync(temporary);
  vi.stubEnv("TMPDIR", temporary);
  onTestFinished(() => void vi.unstubAllEnvs());
  const ensure = (userName: string) => ensureGitSigningOpenPgpKey({ homeDir, userName, userEmail: "mira@example.com" });
  const { fingerprint } = await ensure("Mira");
  // Adding an identity signs with the secret key, so this needs the agent as well, not only the
  // creation.
  expect(await ensure("M. Okafor")).toMatchObject({ fingerprint, userIds: expect.objectContaining({ length: 2 }) });
  expect(readdirSync(temporary)).toEqual([]);
});

test("an identity can't inject gpg parameters", async () => {
  const homeDir = createGpgTestHome();
  // gpg reads its key parameters line by line, so the text after the line break would become a
  // statement of its own.
  const identity = { userName: "Mira\n%pubring /tmp/x", userEmail: "mira@example.com" };
  await expect(ensureGitSigningOpenPgpKey({ homeDir, ...identity })).rejects.toThrow(
    "user name cannot contain newlines",
  );
  // The refusal comes before any folder is made.
  expect(readdirSync(homeDir)).toEqual([]);
});

test("reads gpg's list of keys", () => {
  // Field 2 is the validity, with `e` for expired and `r` for revoked. Field 10 holds the
  // fingerprint, keygrip or user id. Field 15 tells where the secret part is: `+` on the disk, `#`
  // not here, or the serial number of a card.
  const listing = `tru::1:1798721780:0:3:1:5
uid:::::::::Before any key:
sec:u:255:22:154DF720E0C36F20:1798721779:::u:::scSC:::+::ed25519:::0:
fpr:::::::::AAAA:
grp:::::::::BBBB:
uid:u::::1::0C::Mira\\x3a <mira@example.com>::::::::::0:
ssb:u:255:22:25:1::::::s:::+::ed25519::
fpr:::::::::CCCC:
grp:::::::::DDDD:
sec:e:255:22:25:1:::u:::scSC:::+::ed25519:::0:
fpr:::::::::expired:
sec:u:255:22:25:1:::u:::scSC:::#::ed25519:::0:
fpr:::::::::EEEE:
ssb:u:255:22:25:1::::::e:::+::cv25519::
ssb:r:255:22:25:1::::::s:::+::ed25519::
sec:u:255:22:25:1:::u:::scSC:::D276000124010200::ed25519:::0:
fpr:::::::::FFFF:
sec:u:255:22:25:1:::u:::scSC:::+::ed25519:::0:
fpr:::::::::ABAB:
ssb:u:255:22:25:1::::::s:::D276000124010200::ed25519::
ssb:u:255:22:25:1::::::s:::#::ed25519::
sec:u:255:22:25:1:::u:::scSC:::::ed25519:::0:
ssb:u:255:22:25:1::::::s:::+::ed25519::
fpr:::::::::of a subkey:
`;
  const keys = parseListedOpenPgpKeys(listing.replaceAll("\n", "\r\n"));
  // `EEEE` stays a stub although two subkeys are on the disk: one only encrypts, the other is
  // revoked. `ABAB` is on the disk itself, but has a signing subkey on a card. The expired key is
  // left out, and so is the last one, whose only fingerprint belongs to its subkey.
  expect(keys.map(({ fingerprint, secretMaterial }) => [fingerprint, secretMaterial])).toEqual([
    ["AAAA", "on_disk"],
    ["EEEE", "smartcard_stub"],
    ["FFFF", "hardware_backed"],
    ["ABAB", "hardware_backed"],
  ]);
  // `\x3a` stands for a colon within a field. The user id before the first key must not end up
  // here.
  expect(keys[0]).toMatchObject({ keygrips: ["BBBB", "DDDD"], userIds: ["Mira: <mira@example.com>"] });
});

test("a host keeps one registered key of each format", async () => {
  const place = { accountScope, homeDir: createGpgTestHome() };
  const record = (format: "openpgp" | "ssh", publicKeyFingerprint: string) =>
    recordGitSigningHostVerification({ ...place, host: " Git.Example ", format, publicKeyFingerprint });
  const [first] = await Promise.all([record("openpgp", "old"), record("ssh", "SHA256:key")]);
  // The new key replaces the old one of its format, but the time of the first record stays.
  expect((await record("openpgp", "new")).addedAt).toBe(first.addedAt);
  const has = (format: "openpgp" | "ssh", publicKeyFingerprint: string) =>
    hasGitSigningHostVerification({ ...place, host: "git.example", format, publicKeyFingerprint });
  expect(await Promise.all([has("openpgp", "old"), has("openpgp", "new"), has("ssh", "SHA256:key")])).toEqual([
    false,
    true,
    true,
  ]);
  expect(Object.keys((await loadGitSigningHostsState(place)).hosts)).toEqual(["git.example"]);
  expect(readMode(join(resolveGitSigningDir(place), "git_signing_hosts.json"))).toBe(0o600);
});
