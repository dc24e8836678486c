/*
 * Checks the init requests at the bridge: what is refused outright, what a page can't decide for
 * itself, and what happens when a component is absent. The rest of a request should reach its
 * component unchanged.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

const repo = { alias: "app", projectId: "app-1", repoRoot: "/app" };

// Each row is a list of arguments, so `[[]]` passes an empty array, which must not count as an
// object.
test.each([[null], ["text"], [5], [[]]])("refuses %j as an init request", async (request) => {
  expect(await reachedBy(({ desktopInit }) => desktopInit.preflightProject(request as never))).toBe(
    "Invalid desktop init request.",
  );
});

// The page asks for "none", and the component must still get "connection".
test("a page can't make the database check skip the connection", async () => {
  const request = { repo, databaseCandidates: [], databaseValidationMode: "none" };
  expect(await reachedBy(({ desktopInit }) => desktopInit.preflightDatabaseDumps(request))).toEqual([
    ["localPrep.preflightDatabaseDumps", { ...request, databaseValidationMode: "connection" }],
  ]);
});

test("the env file to add comes from the user's dialog, not from the page", async () => {
  const addEnvFile = vi.fn(async () => ({ phase: "awaiting_setup_review" }) as never);
  // Starts as a dialog that the user cancels; a choice is set further down.
  const pickFiles = vi.fn(async () => [] as string[]);
  const { desktopInit } = openBridge({ components: { localPrep: { addEnvFile } }, pickFiles }).load();

  // Names a path of its own, which must never reach `addEnvFile`.
  const request = { repo, sourcePath: "/etc/shadow" };
  expect(await desktopInit.addEnvFile(request)).toEqual({ cancelled: true });
  expect(addEnvFile).not.toHaveBeenCalled();
  // The dialog opens in the project's folder, which does come from the page.
  expect(pickFiles).toHaveBeenCalledWith(expect.anything(), expect.objectContaining({ defaultPath: repo.repoRoot }));
  pickFiles.mockResolvedValue(["/home/me/.env"]);
  expect(await desktopInit.addEnvFile(request)).toEqual({ phase: "awaiting_setup_review" });
  expect(addEnvFile).toHaveBeenCalledWith({ ...request, sourcePath: "/home/me/.env" });
});

test("a request fails with a clear message if the client lacks the component for it", async () => {
  const { desktopInit } = openBridge().load();
  // An empty object is a valid request as far as the bridge is concerned, so the failure comes
  // from beyond its check.
  await expect(desktopInit.preflightProject({})).rejects.toThrow("Desktop init preflight unavailable.");
});
