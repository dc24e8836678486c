import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSigningProject, type SigningProject } from "../testing/create-signing-project.ts";
import { buildSelectedDesktopGitSigningDecision } from "./git-signing-decision.ts";
import type { GitSigningMode } from "./git-signing-plan.ts";
import { type GitSigningPayloadManifest, stageDesktopGitSigningPayload } from "./stage-git-signing-payload.ts";

const SIGNED = { "commit.gpgsign": "true" };

function createStager({ env, homeDir, layout }: SigningProject) {
  const context = { accountScope: { accountKey: "a".repeat(64) }, env, homeDir };
  const stagingRoot = join(homeDir, "staging");
  const decide = (mode: GitSigningMode) =>
    buildSelectedDesktopGitSigningDecision({
      ...context,
      ...{ copyConfirmed: true, mode, previousDecision: null, projectLayout: layout },
    });
  const stage = (gitSigningSetup: Awaited<ReturnType<typeof decide>> | null) =>
    stageDesktopGitSigningPayload({ ...context, gitSigningSetup, stagingRoot });
  return { decide, stage, stagingRoot };
}

function listModes(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { encoding: "utf8", recursive: true });
  return Object.fromEntries(paths.map((path) => [path, (statSync(join(folder, path)).mode & 0o777).toString(8)]));
}

test.each(["create", "copy"] as const)("a machine can sign commits with the staged keys: %s", async (mode) => {
  const project = createSigningProject();
  const { homeDir } = project;
  project.addOpenPgpKey("Mira <mira@example.com>");
  const sshKey = project.addSshKey("own");
  project.addRepo("a", SIGNED);
  project.addRepo("b", { ...SIGNED, "gpg.format": "ssh", "user.signingkey": sshKey });
  const { decide, stage, stagingRoot } = createStager(project);
  const decision = await stage(await decide(mode));
  expect(decision).toMatchObject({
    status: "selected",
    payloadManifestPath: "git-access/git-access.json",
    payloadArchivePath: "git-access/git-signing.tgz",
  });
  expect(listModes(stagingRoot)).toEqual({
    "git-access": "700",
    "git-access/git-access.json": "600",
    "git-access/git-signing.tgz": "600",
  });

  // Without this computer's keys, only the staged ones can sign.
  rmSync(join(homeDir, ".ssh"), { recursive: true });
  project.run("gpgconf", "--kill", "gpg-agent");
  const machine = join(homeDir, "m");
  mkdirSync(machine);
  project.run("tar", "-xpzf", join(stagingRoot, decision!.payloadArchivePath!), "-C", machine);
  const text = readFileSync(join(machine, "manifest.json"), "utf8");
  expect(readFileSync(join(stagingRoot, decision!.payloadManifestPath!), "utf8")).toBe(text);
  expect(text).not.toContain("PRIVATE KEY");
  const [openPgp, ssh] = (JSON.parse(text) as GitSigningPayloadManifest).profiles;
  const GNUPGHOME = join(machine, openPgp!.archivePaths[0]!);
  const [privateKey, publicKey] = ssh!.archivePaths.map((path) => join(machine, path));
  const modes = listModes(machine);
  expect(modes[ssh!.archivePaths[0]!]).toBe("600");
  expect(modes[`${openPgp!.archivePaths[0]}/private-keys-v1.d`]).toBe("700");

  const verifier = join(homeDir, "v");
  mkdirSync(join(verifier, "private-keys-v1.d"), { recursive: true, mode: 0o700 });
  const verifierEnv = { ...process.env, ...project.env, GNUPGHOME: verifier };
  execFileSync("gpg", ["--batch", "--quiet", "--import"], { env: verifierEnv, input: openPgp!.publicKeyBlock });
  const signers = join(homeDir, "signers");
  writeFileSync(signers, `mira@example.com ${ssh!.publicKeyBlock}\n`);
  expect(project.run("ssh-keygen", "-lf", privateKey!)).toContain(ssh!.publicKeyFingerprint);

  const git = (env: NodeJS.ProcessEnv, repo: string, ...args: string[]) =>
    execFileSync("git", args, { cwd: join(project.root, repo), env, stdio: "pipe" });
  const machineEnv = { ...process.env, ...project.env, GNUPGHOME };
  const commit = ["commit", "--quiet", "--allow-empty", "--message=Signed"];
  git(machineEnv, "a", "-c", `user.signingkey=${openPgp!.signingKey}`, ...commit);
  git(machineEnv, "b", "-c", `user.signingkey=${publicKey}`, ...commit);
  git(verifierEnv, "a", "verify-commit", "HEAD");
  git(verifierEnv, "b", "-c", `gpg.ssh.allowedSignersFile=${signers}`, "verify-commit", "HEAD");
});

test("copies a GnuPG home without locks, sockets, links and temporary files", async () => {
  const project = createSigningProject();
  const { env, homeDir } = project;
  project.addOpenPgpKey("Mira <mira@example.com>");
  project.addRepo("a", SIGNED);
  const names = ["random_seed", "a.lock", "b.tmp", ".#lk1", "S.gpg-agent.old", "gpg.conf"];
  for (const name of names) writeFileSync(join(env.GNUPGHOME!, name), "", { mode: 0o644 });
  symlinkSync("/etc/passwd", join(env.GNUPGHOME!, "link"));
  project.run("mkfifo", join(env.GNUPGHOME!, "pipe"));
  const { decide, stage, stagingRoot } = createStager(project);
  const decision = await decide("copy");
  const socket = createServer().listen(join(env.GNUPGHOME!, "S.other"));
  try {
    await stage(decision);
  } finally {
    socket.close();
  }
  const archive = join(stagingRoot, "git-access/git-signing.tgz");
  const members = project.run("tar", "-tvzf", archive).trim().split("\n");
  const inHome = members.flatMap((line) => /^(\S+) .*\/gnupg\/([^/]+)$/.exec(line)?.slice(1).join(" ") ?? []);
  expect(inHome.sort()).toEqual([
    "-rw------- gpg-agent.conf",
    "-rw------- gpg.conf",
    "-rw------- pubring.kbx",
    "-rw------- pubring.kbx~",
    "-rw------- trustdb.gpg",
  ]);
  expect(members.filter((line) => line.endsWith(".key"))).toHaveLength(1);
  expect(existsSync(join(homeDir, "staging/git-access/manifest.json"))).toBe(false);
});

test("a key that changed after the decision isn't copied", async () => {
  const project = createSigningProject();
  const key = project.addSshKey("own");
  project.addRepo("a", { ...SIGNED, "gpg.format": "ssh", "user.signingkey": `${key}.pub` });
  const { decide, stage, stagingRoot } = createStager(project);
  expect(await stage(null)).toBeNull();
  const skipped = await decide("skip");
  expect(await stage(skipped)).toBe(skipped);
  expect(existsSync(stagingRoot)).toBe(false);

  const decision = await decide("copy");
  project.run("ssh-keygen", "-q", "-p", "-a", "1", "-P", "", "-N", "secret", "-f", key);
  await expect(stage(decision)).rejects.toThrow("This SSH signing key needs a passphrase");
  rmSync(key);
  await expect(stage(decision)).rejects.toMatchObject({ code: "source_missing" });
  symlinkSync(`${key}.pub`, key);
  await expect(stage(decision)).rejects.toThrow(`Selected Git signing source is not a file: ${key}`);
  expect(readdirSync(join(stagingRoot, "git-access"))).toEqual([]);
});
