import { expect, test } from "vitest";
import type { DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { parseGitRemoteHost } from "./parse-git-remote-host.ts";
import {
  buildRepoSshSetupForLayoutRepo,
  buildSkippedRepoSshSetup,
  type RepoSshSetup,
  resolveRepoSshTargets,
} from "./repo-ssh-setup.ts";

const createRepo = (relPath: string, origin: string | null) => ({ relPath, origin }) as DesktopProjectLayoutRepo;

test.each([
  ["git@GitHub.com:mira/shop.git", "github.com", "github", "git@GitHub.com:mira/shop.git"],
  ["ssh://mira@Git.Example:2222/shop", "git.example", "generic", "ssh://mira@Git.Example:2222/shop"],
  ["https://mira:token@gitlab.com:8443/mira/shop.git", "gitlab.com", "gitlab", "git@gitlab.com:mira/shop.git"],
  ["http://git.example/shop/", "git.example", "generic", "git@git.example:shop.git"],
  ["https://git.example/", "git.example", "generic", null],
])("reads the Git host and the SSH address from %s", (origin, host, hostKind, sshRemoteUrl) => {
  expect(parseGitRemoteHost(origin)).toEqual({ host, hostKind, sshRemoteUrl });
});

test.each([
  null,
  "",
  "/srv/shop.git",
  "file:///srv/shop.git",
  "git://git.example/shop.git",
  "--upload-pack=touch pwned;x@git.example:shop",
  "git@-oProxyCommand=evil:shop",
  "git@git.example\n  ProxyCommand evil:shop",
  "ssh://-oProxyCommand=evil/shop",
  "ssh://%2DoProxyCommand=evil@git.example/shop",
  "ssh://git.example%0AProxyCommand%20evil/shop",
])("finds no safe Git host in %j", (origin) => {
  expect(parseGitRemoteHost(origin)).toEqual({ host: null, hostKind: null, sshRemoteUrl: null });
});

test("each chosen repository gets its part of the project's setup", () => {
  const repos = [createRepo("web", "https://git.example/web.git"), createRepo("api", "git@git.example:api.git")];
  const [web, api] = repos as [DesktopProjectLayoutRepo, DesktopProjectLayoutRepo];
  const other = createRepo("docs", "https://git.example/docs.git");
  const local = createRepo("local", null);
  const resolve = (...paths: string[]) =>
    resolveRepoSshTargets({
      repositories: paths.map((path) => ({ path, convertHttpsOriginToSsh: true })),
      projectLayout: { repos: [...repos, local] },
    });
  expect(() => resolve("docs")).toThrow("Choose a selected project repository for SSH setup: docs.");
  expect(() => resolve("web", "local")).toThrow("Repository local needs a Git remote before SSH setup.");
  const targets = resolve("web", "api");
  expect(targets.map(({ relPath, convertHttpsOriginToSsh }) => [relPath, convertHttpsOriginToSsh])).toEqual([
    ["api", false],
    ["web", true],
  ]);

  const setup: RepoSshSetup = {
    ...buildSkippedRepoSshSetup(api),
    status: "enabled",
    localVerificationStatus: "verified",
    publicKeyPath: "ssh/key.pub",
  };
  const build = (layoutRepo: DesktopProjectLayoutRepo, repoSshSetup: RepoSshSetup | null) =>
    buildRepoSshSetupForLayoutRepo({ layoutRepo, repoSshSetup });
  expect(build(web, { ...setup, targets })).toEqual({
    ...setup,
    sshRemoteUrl: "git@git.example:web.git",
    convertHttpsOriginToSsh: true,
  });
  expect(build(other, { ...setup, targets })).toEqual(buildSkippedRepoSshSetup(other));
  // Without targets the setup holds for every repository on its host.
  expect(build(other, setup).status).toBe("enabled");
  for (const none of [null, buildSkippedRepoSshSetup(api)]) expect(build(api, none).status).toBe("skipped");
  expect(build(createRepo("x", "git@elsewhere.example:x"), setup).status).toBe("skipped");
});
