import { expect, test } from "vitest";
import { buildManagedGithubAccessForProjectLayout } from "./managed-github-access.ts";

const APP = {
  ...{ fullName: "acme/app", id: "1", installationId: "2", name: "app", ownerLogin: "acme" },
  ...{ disabledReason: null, permissions: { push: true } },
};
const createRepo = (relPath: string, origin: string | null) => ({ origin, relPath, repoId: `id of ${relPath}` });
const build = (inventoryRepositories: unknown, ...projectLayoutRepos: ReturnType<typeof createRepo>[]) =>
  buildManagedGithubAccessForProjectLayout({ githubConnectionId: "c", inventoryRepositories, projectLayoutRepos });

test("finds the project's GitHub repositories in any letter case, and leaves others out", () => {
  const repos = [
    createRepo("web", "https://GitHub.com/Acme/Web"),
    createRepo("notes", "git@git.example:acme/app.git"),
    createRepo("group", "https://github.com/acme/group/app"),
    createRepo("app", "git@github.com:Acme/App.git"),
  ];
  const web = { ...APP, fullName: "Acme/web", name: "web" };
  const { repositories } = build([null, APP, web, { ...APP, permissions: {} }], ...repos);
  expect(repositories.map(({ fullName, projectRepoId }) => [fullName, projectRepoId])).toEqual([
    ["acme/app", "id of app"],
    ["Acme/web", "id of web"],
  ]);
});

test.each([
  [null, "Connect GitHub and refresh repository access first."],
  [[], "Grant Orvane write access to Acme/App, then refresh."],
  [[{ ...APP, disabledReason: undefined }], "Grant Orvane write access to Acme/App, then refresh."],
  [[APP, { ...APP, fullName: "ACME/app" }], "GitHub returned duplicate access for Acme/App."],
  [[{ ...APP, id: 1 }], "Managed GitHub repository selection is incomplete."],
  [[{ ...APP, name: "other" }], "Managed GitHub repository selection is incomplete."],
])("refuses access if GitHub's list of repositories is %j", (inventory, message) => {
  expect(() => build(inventory, createRepo(".", "git@github.com:Acme/App.git"))).toThrow(message);
});

test("refuses a project without GitHub repositories, or with too many", () => {
  expect(() => build([APP], createRepo(".", null))).toThrow("github.com");
  const repos = Array.from({ length: 21 }, (_, index) => createRepo(`${index}`, "git@github.com:acme/app.git"));
  expect(() => build([APP], ...repos)).toThrow("Managed GitHub access requires between 1 and 20 repositories.");
});
