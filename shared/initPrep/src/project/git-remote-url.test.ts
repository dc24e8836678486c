import { expect, test } from "vitest";
import { normalizeGitRemoteUrl, resolveGithubRepositoryFromOrigin, withoutUrlCredentials } from "./git-remote-url.ts";

test.each([
  ["git@github.com:Mira/Shop.git", "github.com/Mira/Shop", { owner: "Mira", name: "Shop" }],
  [" https://GitHub.com/Mira/Shop.git ", "github.com/Mira/Shop", { owner: "Mira", name: "Shop" }],
  ["ssh://git@github.com:22/Mira/Shop.git", "github.com/Mira/Shop", { owner: "Mira", name: "Shop" }],
  ["github.com:Mira/Shop.git", "github.com/Mira/Shop", { owner: "Mira", name: "Shop" }],
  ["https://github.com/Mira/Shop/", "github.com/Mira/Shop/", null],
  ["git@git.example:Mira/Shop", "git.example/Mira/Shop", null],
  ["file:///srv/shop.git", "file/srv/shop", null],
  ["Mira/Shop.git", "Mira/Shop", null],
])("normalizes the remote %j", (remote, normalized, github) => {
  expect(normalizeGitRemoteUrl(remote)).toBe(normalized);
  expect(resolveGithubRepositoryFromOrigin(remote)).toEqual(github);
});

test("rejects texts that aren't remotes", () => {
  expect(() => normalizeGitRemoteUrl(" ")).toThrow("Empty remote URL");
  expect(() => normalizeGitRemoteUrl("git@host")).toThrow("Unrecognized git URL: git@host");
  expect([null, " ", "git@host"].map(resolveGithubRepositoryFromOrigin)).toEqual([null, null, null]);
});

test.each([
  ["https://mira:to@ken@git.example/@scope/shop", "https://git.example/@scope/shop"],
  ["HTTP://token@git.example:8080", "HTTP://git.example:8080"],
  ["https://git.example/@scope/shop", "https://git.example/@scope/shop"],
  ["ssh://git@git.example/shop", "ssh://git@git.example/shop"],
  ["git@git.example:shop", "git@git.example:shop"],
])("removes the credentials: %j becomes %j", (remote, bare) => {
  expect(withoutUrlCredentials(remote)).toBe(bare);
});
