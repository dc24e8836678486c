import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

test.each([[null], ["text"], [5], [[]]])("%j is no init request", async (request) => {
  expect(await reachedBy(({ desktopInit }) => desktopInit.preflightProject(request as never))).toBe(
    "Invalid desktop init request.",
  );
});

test("a page can't make the database check skip the connection", async () => {
  const request = { repo: {}, databaseValidationMode: "none" };
  expect(await reachedBy(({ desktopInit }) => desktopInit.preflightDatabaseDumps(request))).toEqual([
    ["localPrep.preflightDatabaseDumps", { repo: {}, databaseValidationMode: "connection" }],
  ]);
});

test("only the user's dialog names the env file to add", async () => {
  const addEnvFile = vi.fn(async () => ({ phase: "setup_review" }));
  const showOpenDialog = vi.fn(async () => ({ canceled: true, filePaths: [] as string[] }));
  const dialog = { showOpenDialog } as never;
  const { desktopInit } = openBridge({ components: { localPrep: { addEnvFile } }, dialog }).load();

  expect(await desktopInit.addEnvFile({ sourcePath: "/etc/shadow" })).toEqual({ cancelled: true });
  expect(addEnvFile).not.toHaveBeenCalled();
  showOpenDialog.mockResolvedValue({ canceled: false, filePaths: ["/home/me/.env"] });
  expect(await desktopInit.addEnvFile({ repo: {}, sourcePath: "/etc/shadow" })).toEqual({ phase: "setup_review" });
  expect(addEnvFile).toHaveBeenCalledWith({ repo: {}, sourcePath: "/home/me/.env" });
});

test("a client without a component says so", async () => {
  const { desktopInit } = openBridge().load();
  await expect(desktopInit.preflightProject({})).rejects.toThrow("Desktop init preflight unavailable.");
});
