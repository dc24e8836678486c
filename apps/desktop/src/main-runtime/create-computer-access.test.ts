import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ComputerAccessMenu } from "../computer-access/runtime/build-computer-access-menu.ts";
import { createDesktopComputerAccessAllowlist } from "../computer-access/stores/create-desktop-computer-access-allowlist.ts";
import { createDesktopComputerAccessState } from "../computer-access/stores/create-desktop-computer-access-state.ts";
import { createComputerAccess } from "./create-computer-access.ts";

function setUp({ isPackaged = false, systemPlatform = "linux" as NodeJS.Platform } = {}) {
  const userDataPath = mkdtempSync(join(tmpdir(), "computer-access-"));
  onTestFinished(() => rmSync(userDataPath, { recursive: true }));
  vi.spyOn(console, "info").mockReturnValue();
  let userId: string | null = "mira";
  const controlPlaneClient = {
    callComputerAccess: vi.fn(
      async (name: string) => name === "getViewer" && { userId, computerAccessAvailable: true },
    ),
    readStoredViewerUserId: vi.fn(async () => userId),
    subscribeComputerRequests: vi.fn(async () => ({ unsubscribe() {} })),
  };
  const ensureSettingsWindow = vi.fn();
  const menus: (ComputerAccessMenu | null)[] = [];
  const { part } = createComputerAccess({
    accounts: { controlPlaneClient } as never,
    getWindowRuntime: () => ({ sendMainWindowEvent() {} }) as never,
    mainWindowServices: { ensureSettingsWindow },
    platform: {
      app: { getPath: () => userDataPath, getVersion: () => "1.0.0", isPackaged, on() {}, removeListener() {} },
      powerMonitor: { on() {} },
    } as never,
    setComputerAccessMenu: (menu) => void menus.push(menu),
    srcDir: "",
    systemPlatform,
  });
  onTestFinished(() => part.atQuit["desktopComputerAccessRuntime.stop"]());
  return {
    ...{ ensureSettingsWindow, menus, part, controlPlaneClient, userDataPath },
    start: part.whenReady["computerAccess.start"],
    signIn(id: string | null): Promise<void> {
      userId = id;
      return part.onAuthChange();
    },
  };
}

test("an installed client on Linux has no computer access", async () => {
  const { part, controlPlaneClient, signIn, start, userDataPath } = setUp({ isPackaged: true });
  expect(part.bridge.computerAccess).toBeNull();
  await start();
  await signIn("tomas");
  expect(controlPlaneClient.callComputerAccess).not.toHaveBeenCalled();
  expect(readdirSync(userDataPath)).toEqual([]);
});

test("computer access starts over only when the account changes", async () => {
  const { controlPlaneClient, signIn, start, userDataPath } = setUp();
  await createDesktopComputerAccessState({ userDataPath }).enable({ userId: "mira", email: null });
  await start();
  await signIn("mira");
  expect(controlPlaneClient.subscribeComputerRequests).toHaveBeenCalledOnce();
  await signIn(null);
  await signIn("mira");
  expect(controlPlaneClient.subscribeComputerRequests).toHaveBeenCalledTimes(2);
});

test("computer access starts even if the stored sign-in can't be read at that moment", async () => {
  const { controlPlaneClient, start, userDataPath } = setUp();
  await createDesktopComputerAccessState({ userDataPath }).enable({ userId: "mira", email: null });
  controlPlaneClient.readStoredViewerUserId.mockRejectedValueOnce(new Error("EMFILE"));
  await start();
  expect(controlPlaneClient.subscribeComputerRequests).toHaveBeenCalledOnce();
});

test("the tray shows what agents may do on this computer, and can pause that", async () => {
  const { ensureSettingsWindow, menus, start, userDataPath } = setUp();
  const entry = { userId: "mira", scope: "forgebay", name: "tidewatch", templateBox: false, endsAt: null } as const;
  const allowlist = createDesktopComputerAccessAllowlist({ userDataPath, encryption: null, log() {} });
  for (const id of ["i1", "i2"]) await allowlist.confirmAlwaysAllow({ ...entry, id, now: 1 });
  await createDesktopComputerAccessState({ userDataPath }).enable({ userId: "mira", email: null });
  await start();
  const on = {
    statusLine: "Computer access: On",
    alwaysAllowLine: "Always allow: 2 projects and forgebays",
    running: [],
  };
  await vi.waitFor(() => expect(menus.at(-1)).toMatchObject(on));
  menus.at(-1)!.onAlwaysAllow();
  expect(ensureSettingsWindow).toHaveBeenCalledWith({ section: "computer-access" });
  menus.at(-1)!.onToggle();
  await vi.waitFor(() => expect(menus.at(-1)).toMatchObject({ statusLine: "Computer access: Paused" }));
  menus.at(-1)!.onToggle();
  await vi.waitFor(() => expect(menus.at(-1)).toMatchObject(on));
});
