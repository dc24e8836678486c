import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createGpgTestHome } from "@orvane/forgebay-core/testing/create-gpg-test-home";
import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { createTestProject, type TestProject } from "./create-test-project.ts";

export interface SigningProject extends TestProject {
  homeDir: string;
  /** Makes Mira the user, with her own home folder and git settings. */
  env: NodeJS.ProcessEnv;
  /** Makes an empty repository with these settings of its own. */
  addRepo(name: string, settings?: Readonly<Record<string, string>>, origin?: string | null): DesktopProjectLayoutRepo;
  layout: Pick<DesktopProjectLayout, "projectRoot" | "repos">;
  /** Makes a key in the user's GnuPG home and gives its fingerprint. */
  addOpenPgpKey(userId: string, passphrase?: string): string;
  /** Makes a key pair and gives the path of the private half. */
  addSshKey(name: string, passphrase?: string): string;
  run(command: string, ...args: string[]): string;
}

/** A project of somebody who signs commits with real keys, in a home folder of their own. */
export function createSigningProject(): SigningProject {
  const project = createTestProject();
  const homeDir = createGpgTestHome();
  const GNUPGHOME = join(homeDir, ".gnupg");
  mkdirSync(GNUPGHOME, { mode: 0o700 });
  // Without this setting, protecting a key with a passphrase takes seconds.
  writeFileSync(join(GNUPGHOME, "gpg-agent.conf"), "s2k-count 65536\n");
  const settings = join(homeDir, ".gitconfig");
  writeFileSync(settings, "[user]\n\tname = Mira\n\temail = mira@example.com\n");
  const env = { HOME: homeDir, GNUPGHOME, GIT_CONFIG_GLOBAL: settings, GIT_CONFIG_NOSYSTEM: "1" };
  const layout = { projectRoot: project.root, repos: [] as DesktopProjectLayoutRepo[] };
  const run = (command: string, ...args: string[]) =>
    execFileSync(command, args, {
      encoding: "utf8",
      env: { ...process.env, ...env },
      stdio: ["ignore", "pipe", "pipe"],
    });
  return {
    ...project,
    homeDir,
    env,
    layout,
    run,
    addRepo(name, ownSettings = {}, origin = null) {
      mkdirSync(join(project.root, name));
      project.git(name, "init", "--quiet", "--template=");
      const lines = Object.entries(ownSettings).map(([key, value]) => {
        const [section, variable] = key.split(".");
        return `[${section}]\n\t${variable} = ${JSON.stringify(value)}\n`;
      });
      appendFileSync(join(project.root, name, ".git/config"), lines.join(""));
      const repo = {
        ...{ repoId: name, relPath: name, repoRoot: join(project.root, name), displayName: name.toUpperCase() },
        ...{ origin, rootCommit: null, defaultBranch: null },
      };
      layout.repos.push(repo);
      return repo;
    },
    addOpenPgpKey(userId, passphrase = "") {
      const protection = ["--batch", "--pinentry-mode", "loopback", "--passphrase", passphrase];
      run("gpg", ...protection, "--quick-generate-key", userId, "ed25519", "sign", "never");
      return /^fpr:+(\w+)/m.exec(run("gpg", "--with-colons", "--list-secret-keys", userId))![1]!;
    },
    addSshKey(name, passphrase = "") {
      mkdirSync(join(homeDir, ".ssh"), { recursive: true, mode: 0o700 });
      const path = join(homeDir, ".ssh", name);
      run("ssh-keygen", "-q", "-t", "ed25519", "-a", "1", "-N", passphrase, "-f", path);
      return path;
    },
  };
}
