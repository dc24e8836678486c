import { expect, test } from "vitest";
import { buildRecommendedForkStartupScript, normalizeForkStartupBranchName } from "./fork-startup-script.ts";

test("only names that are safe in a script count as branches", () => {
  const accepted = [" main ", "feature/a_b", "1.2.3", "a-b"];
  const refused = [
    "",
    null,
    "-x",
    "_x",
    "/x",
    "a/",
    "a.",
    "a..b",
    "a//b",
    "a@{1}",
    "a.lock",
    "a b",
    "ä",
    "a;b",
    "a$(b)",
    "a\nb",
  ];
  expect(accepted.map(normalizeForkStartupBranchName)).toEqual(accepted.map((name) => name.trim()));
  expect(refused.filter(normalizeForkStartupBranchName)).toEqual([]);
  expect(() => buildRecommendedForkStartupScript("a;b")).toThrow("Forgebay startup branch is invalid.");
});

test("builds the recommended start-up script for a branch", () => {
  expect(buildRecommendedForkStartupScript("main")).toBe(`# Get latest from remote
git fetch origin

# Force local main to match origin/main
git checkout -f -B main origin/main

# Delete untracked files and folders
git clean -fd`);
});
