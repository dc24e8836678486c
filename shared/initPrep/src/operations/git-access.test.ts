import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { resolveDesktopInitLocalPrepStatePath } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { resolveForgebayDir } from "@orvane/forgebay-core/state-directory";
import { expect, test } from "vitest";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { startGitHost } from "../testing/start-git-host.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

const HOST = "127.0.0.1";

/** A client with a project of two repositories, whose origins are on a Git host of this computer. */
async function createClient({ repoSshVerifyTimeoutMs }: { repoSshVerifyTimeoutMs?: number } = {}) {
  const gitHost = await startGitHost();
  const { createRepo, git, root, write } = createTestProject();
  write({ "ask-person": `#!/bin/sh\ntouch ${root}/asked\n` });
  chmodSync(join(root, "ask-person"), 0o755);
  const setOrigin = (name: string, url: string) => git(`shop/${name}`, "config", "remote.origin.url", url);
  for (const name of ["api", "web"]) {
    createRepo(`shop/${name}`);
    setOrigin(name, gitHost.resolveUrl(join(root, "shop", name)));
  }
  const homeDir = join(root, "home");
  const service = createDesktopLocalPrepService({
    ...createTestScans(),
    controlPlaneClient: createTestInitJobService(),
    env: {
      ...{ ...process.env, PATH: gitHost.PATH },
      ...{ SSH_ASKPASS: join(root, "ask-person"), SSH_ASKPASS_REQUIRE: "force" },
    },
    homeDir,
    repoSshVerifyTimeoutMs,
  });
  const origin = gitHost.resolveUrl(join(root, "shop/api"));
  const repo = { repoRoot: join(root, "shop"), projectId: "shop-1", alias: "shop", origin };
  const statePath = resolveDesktopInitLocalPrepStatePath({ accountScope: null, homeDir, projectId: repo.projectId });
  mkdirSync(dirname(statePath), { recursive: true });
  writeFileSync(statePath, "{}");
  return {
    ...gitHost,
    repo,
    service,
    setOrigin,
    wasPersonAsked: () => existsSync(join(root, "asked")),
    readVerifiedHosts: () =>
      Object.keys(
        JSON.parse(readFileSync(join(resolveForgebayDir(homeDir), "ssh/git_remote_hosts.json"), "utf8")).hosts,
      ),
    changeStoredState: (fields: object) =>
      writeFileSync(statePath, JSON.stringify({ ...JSON.parse(readFileSync(statePath, "utf8")), ...fields })),
  };
}

test("a machine gets the account's key once the Git host has accepted that key", async () => {
  const { authorize, changeStoredState, readVerifiedHosts, repo, service, wasPersonAsked } = await createClient();
  await expect(service.verifyRepoSshSetup({ repo })).rejects.toThrow("Enable repo SSH setup before verifying access.");
  const enabled = await service.setRepoSshSetup({ repo, enabled: true });
  expect(enabled).toMatchObject({
    currentMessage: "Add the Git-host SSH key, then verify access.",
    repoSshSetup: { status: "enabled", host: HOST, localVerificationStatus: "pending" },
  });
  expect(await service.verifyRepoSshSetup({ repo, precheck: true })).toMatchObject({
    latestError: null,
    repoSshSetup: { localVerificationStatus: "pending" },
  });
  expect(await service.verifyRepoSshSetup({ repo })).toMatchObject({
    currentMessage: "Repo SSH verification failed.",
    latestError: {
      code: "desktop_repo_ssh_verification_failed",
      message: expect.stringContaining("Permission denied"),
    },
    repoSshSetup: { localVerificationStatus: "failed" },
  });
  // The check must not ask for a password, which the machine couldn't use.
  expect(wasPersonAsked()).toBe(false);

  expect(await service.setRepoSshSetup({ repo, enabled: true })).toMatchObject({
    repoSshSetup: { localVerificationStatus: "pending" },
  });

  authorize(enabled.repoSshPublicKey!);
  const verified = { latestError: null, repoSshSetup: { localVerificationStatus: "verified" } };
  expect(await service.verifyRepoSshSetup({ repo })).toMatchObject(verified);
  expect(readVerifiedHosts()).toEqual([HOST]);
  expect(await service.setRepoSshSetup({ repo, enabled: true })).toMatchObject(verified);

  // As an earlier client left the state: without the public key.
  const { repoSshPublicKey, repoSshPublicKeyFingerprint } = enabled;
  changeStoredState({ repoSshPublicKey: undefined, repoSshPublicKeyFingerprint: undefined });
  expect(await service.getSnapshot({ repo })).toMatchObject({ repoSshPublicKey, repoSshPublicKeyFingerprint });

  expect(await service.setRepoSshSetup({ repo })).toMatchObject({
    currentMessage: "Repo SSH setup will be skipped.",
    repoSshPublicKey: null,
    repoSshSetup: { status: "skipped", host: HOST, localVerificationStatus: "not_required" },
  });
});

test("each chosen repository is verified, and another choice has to be verified again", async () => {
  const { authorize, changeStoredState, repo, resolveUrl, service, setOrigin } = await createClient();
  setOrigin("web", resolveUrl("/nowhere"));
  const repositories = [{ path: "web" }, { path: "api" }];
  const enabled = await service.setRepoSshSetup({ repo, enabled: true, repositories });
  authorize(enabled.repoSshPublicKey!);
  const { latestError } = await service.verifyRepoSshSetup({ repo });
  expect(latestError).toMatchObject({
    message: expect.stringMatching(/^SSH access could not be verified for web on 127\.0\.0\.1\. .*nowhere/s),
  });

  const api = { repo, enabled: true, repositories: [{ path: "api" }] };
  await service.setRepoSshSetup(api);
  expect(await service.verifyRepoSshSetup({ repo })).toMatchObject({
    repoSshSetup: { localVerificationStatus: "verified", targets: [{ relPath: "api" }] },
  });
  changeStoredState({ phase: "bundle_prepared", bundle: { stagingRoot: "/gone" } });
  expect(await service.setRepoSshSetup(api)).toMatchObject({ phase: "bundle_prepared" });
  expect(await service.setRepoSshSetup({ ...api, repositories: [{ path: "web" }] })).toMatchObject({
    bundle: null,
    phase: "awaiting_setup_review",
    repoSshSetup: { localVerificationStatus: "pending" },
  });
  expect(await service.setRepoSshSetup({ ...api, repositories: [] })).toMatchObject({
    repoSshSetup: { status: "skipped" },
  });
  await expect(service.setRepoSshSetup({ ...api, repositories: [{ path: "gone" }] })).rejects.toThrow(
    "Choose a selected project repository for SSH setup: gone.",
  );
});

test("verification gives up on a silent Git host, and a late result for an earlier choice is dropped", async () => {
  const impatient = await createClient({ repoSshVerifyTimeoutMs: 300 });
  void impatient.fallSilent();
  await impatient.service.setRepoSshSetup({ repo: impatient.repo, enabled: true });
  expect(await impatient.service.verifyRepoSshSetup({ repo: impatient.repo })).toMatchObject({
    latestError: { message: `Timed out verifying repo SSH access to ${HOST}.` },
  });

  const { fallSilent, repo, service } = await createClient();
  const connection = fallSilent();
  await service.setRepoSshSetup({ repo, enabled: true });
  const verification = service.verifyRepoSshSetup({ repo });
  const hangUp = await connection;
  const skipped = await service.setRepoSshSetup({ repo, enabled: false });
  hangUp();
  expect(await verification).toMatchObject({ latestError: null, repoSshSetup: skipped.repoSshSetup });
});

test("a machine reaches GitHub by the person's connection or by the account's key", async () => {
  const { changeStoredState, repo, service, setOrigin } = await createClient();
  setOrigin("web", "git@github.com:Acme/Web.git");
  const github = { repo: { ...repo, origin: "https://github.com/Acme/Web" } };
  expect(await service.setRepoSshSetup({ ...github, enabled: true, convertHttpsOriginToSsh: true })).toMatchObject({
    githubAccessMode: "ssh",
    repoSshSetup: { convertHttpsOriginToSsh: true, sshRemoteUrl: "git@github.com:Acme/Web.git" },
  });

  const web = { fullName: "acme/web", id: "1", installationId: "2", name: "web", ownerLogin: "acme" };
  const connection = {
    ...{ ...github, enabled: true, githubConnectionId: " connection " },
    repositories: [{ ...web, disabledReason: null, permissions: { push: true } }],
  };
  const managed = await service.setManagedGithubAccess(connection);
  expect(managed).toMatchObject({
    currentMessage: "Automatic GitHub push and pull access is ready.",
    githubAccessMode: "managed",
    managedGithubAccess: {
      githubConnectionId: "connection",
      repositories: [{ fullName: "acme/web", relativePath: "web" }],
    },
    repoSshPublicKey: null,
    repoSshSetup: { status: "skipped", host: "github.com" },
  });
  expect(await service.setManagedGithubAccess({ ...github, githubAccessMode: "managed" })).toMatchObject({
    githubAccessMode: "managed",
    managedGithubAccess: null,
    repoSshSetup: null,
  });
  expect(await service.setManagedGithubAccess(github)).toMatchObject({ githubAccessMode: "ssh" });

  changeStoredState({ upload: { status: "uploading" } });
  for (const change of [service.setManagedGithubAccess, service.setRepoSshSetup]) {
    await expect(change(connection)).rejects.toThrow("Cannot change Git access after upload has started.");
  }
});
