/*
 * Follows one unsaved file through a refused save, a visit by another account and a second,
 * successful save. The edited files are kept outside the actions object, so each `visit` makes new
 * actions that find, or don't find, what an earlier visit left.
 */
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { expect, test, vi } from "vitest";
import { createFileActions } from "./create-file-actions.ts";
import { forgetEditedFiles, saveEditedFiles, setWriter } from "./edited-files.ts";

test("keeps changes that the client refused, but only for the account that made them, and tells the person", async () => {
  // Only the first write fails; later ones succeed.
  const writeEnvStaging = vi.fn().mockRejectedValueOnce(new Error("no space left on device"));
  const readEnvStaging = async () => ({ content: "A=1\n" });
  vi.stubGlobal("desktopInit", { readEnvStaging, writeEnvStaging });
  for (const name of ["addEventListener", "removeEventListener"]) vi.stubGlobal(name, () => {});
  // The plan has to list id "1", or `readEdited` would forget the file as one that no longer
  // travels.
  const snapshot = { setupReviewState: { setupPlan: { envFiles: [{ id: "1" }], externalConfigs: [] } } };
  const tell = vi.fn();
  const visit = (account: string) => {
    setWriter(account);
    return createFileActions({
      account,
      ask: async (request) => void (await request()),
      onChange: () => {},
      readSnapshot: () => snapshot as unknown as DesktopLocalPrepSnapshot,
      repo: { alias: "harbor", projectId: "p1" } as RepoIdentity,
      tell,
    });
  };

  const files = visit("mira");
  await files.edit({ id: "1", title: ".env" });
  files.type("A=2\n");
  // Doesn't reject: `leave` turns the refusal into a message and keeps the file.
  await files.leave();
  expect(tell).toHaveBeenCalledWith(expect.stringMatching(/\.env of harbor aren't saved yet.*disk is full/));

  expect(visit("tomas").readEdited()).toBeNull();
  await saveEditedFiles();
  // The one call is the refused write, so nothing was sent while the other account was here.
  expect(writeEnvStaging).toHaveBeenCalledOnce();
  forgetEditedFiles("tomas");

  expect(visit("mira").readUnsaved()?.content).toBe("A=2\n");
  await saveEditedFiles();
  expect(writeEnvStaging).toHaveBeenLastCalledWith(expect.objectContaining({ envFileId: "1", content: "A=2\n" }));
});
