/*
 * Tests the computer access settings that pages can change, and the capabilities that a page sees.
 * The settings tests send wrong values and check that the component is not called with them. The
 * capabilities test opens one bridge without the optional components and one with them, and
 * compares the two lists.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

test("a pause request with any value but true asks the user to confirm resuming", async () => {
  const computerAccess = {
    confirmResume: vi.fn(async () => ({ ok: false, reason: "cancelled" })),
    setPaused: vi.fn(async () => {}),
  };
  const { ipcOf, page } = openBridge({ components: { computerAccess: computerAccess as never } });
  // Invokes the channel directly, so the value reaches the handler without passing through the
  // page's own object.
  const setPaused = (value: unknown) => ipcOf(page).invoke("desktop-computer-access:set-paused", value);

  // The text "true" is not the boolean, so the user is asked and the component is not paused.
  expect(await setPaused("true")).toEqual({ ok: false, reason: "cancelled" });
  expect(computerAccess.setPaused).not.toHaveBeenCalled();
  expect(await setPaused(true)).toBeUndefined();
  expect(computerAccess.confirmResume).toHaveBeenCalledOnce();
});

test("removing an always-allow entry needs a known scope and an id", async () => {
  const removeAlwaysAllow = vi.fn(async () => {});
  const { desktopComputerAccess } = openBridge({
    components: { computerAccess: { removeAlwaysAllow } as never },
  }).load();

  // Each entry breaks one rule: an unknown scope, an empty id, and an id that isn't text.
  for (const entry of [
    { scope: "machine", id: "a" },
    { scope: "project", id: "" },
    { scope: "project", id: 5 },
  ]) {
    const removal = desktopComputerAccess!.removeAlwaysAllow(entry as never);
    await expect(removal).rejects.toThrow("Invalid Always allow entry.");
  }
  // The id keeps its blanks, unlike trimmed values elsewhere, and the extra name does not reach
  // the component.
  await desktopComputerAccess!.removeAlwaysAllow({ scope: "project", id: " a ", name: "x" } as never);
  expect(removeAlwaysAllow.mock.calls).toEqual([[{ scope: "project", id: " a " }]]);
});

test("the page gets a list of the client's capabilities, without features that the client lacks", () => {
  const always = [
    ...["integrationOAuthCompletionHandoff", "mcpOauthCompanion", "awsIdentityCenterPkceLoopbackV2"],
    ...["googleCloudPkceLoopbackV1", "projectPortForwardingPolicy", "projectInstanceTypeSelection"],
    ...["desktopProjectRootEntrySelection", "stableLocalPreviewUrls", "stableLocalPreviewWakeOnRequest"],
    ...["localhostOwnerV1", "claudeLoginSignInV1", "microphoneDictationV1", "publishedMediaDownloadsV1"],
    ...["workspaceTransferDownloadsV1", "desktopUpdaterSupervisedV1", "remoteBrowserPasskeyForwarding"],
  ];
  const page = openBridge().load();
  expect(page).not.toHaveProperty("desktopComputerAccess");
  // Both lists are sorted first, so the order of the capabilities doesn't matter.
  expect(page.desktopRuntime.getCapabilities().sort()).toEqual(always.sort());

  const isAvailable = () => true;
  // An empty object is enough for computer access, because its presence alone counts. The other
  // two are asked whether they are available.
  const components = { codexTerminal: { isAvailable }, computerAccess: {}, embeddedIde: { isAvailable } };
  const { desktopRuntime } = openBridge({ components }).load();
  expect(desktopRuntime.getCapabilities().sort()).toEqual(
    [...always, "codexLocalTerminalV1", "computerAccessV1", "embeddedIdeV1"].sort(),
  );
});
