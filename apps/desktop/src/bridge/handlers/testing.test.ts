/*
 * Checks both sides of the testing bridge: in the `dev` profile a choice stored beforehand stands
 * in for one dialog, and in the `prod` profile a page has no testing object and a direct call is
 * refused.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

function openPickers(runtimeProfile: "dev" | "prod") {
  const attachments = { pickFiles: vi.fn(), pickFolders: vi.fn(), registerEntries: vi.fn(), registerPaths: vi.fn() };
  const projectSelection = { pickProjectDirectory: vi.fn() };
  const bridge = openBridge({ components: { attachments, projectSelection }, runtimeProfile });
  return { ...bridge, attachments, projectSelection };
}

test("each choice of an automated run replaces one dialog", async () => {
  const { attachments, load, mainWindow, projectSelection } = openPickers("dev");
  const { desktopAttachments, desktopOnboarding, desktopTesting } = load();

  await desktopTesting!.attachments.setNextPickLocalPaths(["/a"]);
  // The refused list must not displace the one stored before it, which `pickFolders` still gets.
  await expect(desktopTesting!.attachments.setNextPickLocalPaths(["b"])).rejects.toThrow("must be absolute");
  await desktopAttachments.pickFolders();
  // The stored choice is used up by now, so this call reaches the real picker.
  await desktopAttachments.pickFiles();
  expect(attachments.registerEntries).toHaveBeenCalledWith(["/a"]);
  expect(attachments.pickFiles).toHaveBeenCalledWith(mainWindow);

  await desktopTesting!.projectSelection.setNextProjectDirectoryPath("/p");
  await desktopOnboarding.pickProjectDirectory();
  await desktopOnboarding.pickProjectDirectory();
  const picked = projectSelection.pickProjectDirectory.mock.calls.map(([{ selectedPath }]) => selectedPath);
  // The first call takes the stored path; the second finds none.
  expect(picked).toEqual(["/p", null]);
});

test("an installed client doesn't let automated runs choose files", async () => {
  const { ipcOf, load, page } = openPickers("prod");
  page.mainFrame.url = "https://app.orvane.example/desktop";
  expect(load().desktopTesting).toBeUndefined();
  // Goes around the page objects, to show that the handler refuses by itself.
  await expect(ipcOf(page).invoke("desktop-testing:lifecycle:system-resume")).rejects.toThrow(
    "Desktop testing bridge is not enabled.",
  );
});
