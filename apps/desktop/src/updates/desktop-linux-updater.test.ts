/*
 * Drives the Linux updater end to end, with a local HTTP server as the update feed, a temporary
 * folder as the install location and small shell scripts as AppImages, so an installed file can be
 * run to see its version. A test fills `files`, builds an updater with `runAppImage`, subscribes
 * with `reach`, triggers a check and awaits the phase it expects. The server is shared by the
 * whole run, while `files` and `folder` start afresh for each test. Subscribing has to come before
 * the trigger, because listeners get new states only.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createDesktopLinuxUpdater } from "./desktop-linux-updater.ts";
import type { DesktopUpdater, DesktopUpdaterPhase, DesktopUpdaterState } from "./desktop-updater.ts";
import { resolveSystemUpdateCommand } from "./linux-install-kind.ts";

/** Plays an AppImage: a program that says which version it is. */
const buildRelease = (version: string) => `#!/bin/sh\necho ${version}\n`;
/**
 * Marker content: the server sends these bytes with status 200 and then cuts the connection, so
 * the client sees a good start and a broken body.
 */
const BROKEN_OFF = "#!/bin";
/**
 * Marker content: the server writes this and never ends the response, so only a timeout on the
 * client's side can finish the request.
 */
const UNFINISHED = "{";
const files = new Map<string, string>();
const server = createServer((request, response) => {
  const file = files.get(request.url ?? "");
  // A value that starts with "/" is a redirect target. Scripts start with "#!" and descriptions
  // with "{", so neither is mistaken for one. A path without an entry gets 503.
  if (file?.startsWith("/")) response.writeHead(302, { location: file }).end();
  else if (file === BROKEN_OFF) response.write(file, () => response.destroy());
  else if (file === UNFINISHED) response.write(file);
  else response.writeHead(file === undefined ? 503 : 200).end(file);
});
let folder: string;

// Port 0 lets the system pick a free port; `runAppImage` reads the chosen one from the server's
// address.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve)));
afterAll(() => {
  // Responses left open by `UNFINISHED` would otherwise hold their connections and keep `close`
  // from completing.
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  // A new folder for each test lets the directory listings below show exactly what the updater
  // left there.
  folder = mkdtempSync(join(tmpdir(), "orvane-updater-"));
  files.clear();
});
// `force` is needed because one test deletes the folder itself.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The checksum is taken from the genuine script for `version`, even when other `content` is
 * served. Passing different content therefore gives a download that doesn't match its description.
 */
function publish(version: string, { content = buildRelease(version) } = {}) {
  const sha512 = createHash("sha512").update(buildRelease(version)).digest("hex");
  files.set(`/${process.arch}.json`, JSON.stringify({ version, url: `Orvane-${version}.AppImage`, sha512 }));
  // The download has to follow this redirect to "/mirror", whereas a redirect of the description
  // counts as an error.
  files.set(`/Orvane-${version}.AppImage`, "/mirror");
  files.set("/mirror", content);
}

/**
 * The redirect leads to a valid, newer release, so a check that followed it would find 2.0.0 and
 * not end in an error.
 */
function describeElsewhere(): void {
  publish("2.0.0");
  files.set("/elsewhere", files.get(`/${process.arch}.json`)!);
  files.set(`/${process.arch}.json`, "/elsewhere");
}

/**
 * Shortens the time limit of one request to 100 ms, so the test needn't wait for the real one. The
 * short signal must be created before the spy is in place, and its time runs from here, not from
 * the request.
 */
function keepChecksWaiting(): void {
  files.set(`/${process.arch}.json`, UNFINISHED);
  const soon = AbortSignal.timeout(100);
  vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(soon);
}

/**
 * Simulates a client at version 1.0.0 that runs from an AppImage in `folder`. `relaunch` and
 * `captureException` are mocks, so no process is started and no report is sent, but the download
 * and the installation work on real files.
 */
function runAppImage() {
  const appImagePath = join(folder, "Orvane-1.0.0.AppImage");
  writeFileSync(appImagePath, buildRelease("1.0.0"), { mode: 0o755 });
  const relaunch = vi.fn();
  const captureException = vi.fn();
  const updater = createDesktopLinuxUpdater({
    app: { getVersion: () => "1.0.0", isPackaged: true },
    argv: ["/tmp/.mount/orvane", "--no-sandbox"],
    captureException,
    env: { APPDIR: folder, APPIMAGE: appImagePath },
    feedUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    relaunch,
    resourcesPath: folder,
  });
  return { captureException, relaunch, updater };
}

/**
 * Resolves with the first state published in `phase`, then unsubscribes. The current state doesn't
 * count, so waiting for "idle" on a fresh updater waits for the end of a check. If the phase never
 * comes, the promise stays pending and the test times out.
 */
function reach(updater: DesktopUpdater, phase: DesktopUpdaterPhase): Promise<DesktopUpdaterState> {
  return new Promise((resolve) => {
    const unsubscribe = updater.subscribe((state) => {
      if (state.phase !== phase) return;
      unsubscribe();
      resolve(state);
    });
  });
}

test("finds and downloads a release, and installs it at any quit, even if a listener throws", async () => {
  publish("1.10.0");
  vi.spyOn(console, "error").mockReturnValue();
  const { relaunch, updater } = runAppImage();
  // Subscribed before `reach`, so it throws first at each change; "ready" is seen only if the
  // remaining listeners are still called.
  updater.subscribe(() => {
    throw new Error("no menu");
  });
  const ready = reach(updater, "ready");
  updater.start();
  // `start` has already moved the phase to "checking", so the request is refused. It must leave no
  // trace either: the quit below installs but doesn't relaunch.
  expect(updater.requestQuitAndInstall()).toBe(false);
  expect(await ready).toMatchObject({ updateVersion: "1.10.0", message: null, checkedAtMs: expect.any(Number) });
  updater.prepareForQuit();
  // The file keeps its name, so launchers and links still find it.
  expect(readdirSync(folder)).toEqual(["Orvane-1.0.0.AppImage"]);
  // Running the file proves that the new content is in place under the old name and is executable.
  expect(execFileSync(join(folder, "Orvane-1.0.0.AppImage"), { encoding: "utf8" })).toBe("1.10.0\n");
  expect(relaunch).not.toHaveBeenCalled();
});

test("a restart to update starts the new version with the same options", async () => {
  publish("2.0.0");
  const { captureException, relaunch, updater } = runAppImage();
  const ready = reach(updater, "ready");
  updater.checkNow();
  await ready;
  expect(updater.requestQuitAndInstall()).toBe(true);
  updater.prepareForQuit();
  // The repeated call must do nothing: the checks below allow one relaunch and no reported
  // failure.
  updater.prepareForQuit();
  expect(captureException).not.toHaveBeenCalled();
  const appImagePath = join(folder, "Orvane-1.0.0.AppImage");
  // The first entry of `argv`, the path of the program, is dropped, which leaves only
  // "--no-sandbox".
  expect(relaunch).toHaveBeenCalledExactlyOnceWith({ appImagePath, args: ["--no-sandbox"] });
  expect(execFileSync(appImagePath, { encoding: "utf8" })).toBe("2.0.0\n");
});

// `left` is the expected folder listing, and its length doubles as the expected number of
// relaunches: 0 after a plain quit, 1 after a requested restart.
test.each([
  ["a plain quit leaves nothing behind", false, []],
  ["a restart to update installs it again", true, ["Orvane-1.0.0.AppImage"]],
])("where the person has deleted the running AppImage, %s", async (_how, isWanted, left) => {
  publish("2.0.0");
  const { captureException, relaunch, updater } = runAppImage();
  const ready = reach(updater, "ready");
  updater.checkNow();
  await ready;
  rmSync(join(folder, "Orvane-1.0.0.AppImage"));
  if (isWanted) updater.requestQuitAndInstall();
  updater.prepareForQuit();
  expect(readdirSync(folder)).toEqual(left);
  expect(relaunch).toHaveBeenCalledTimes(left.length);
  expect(captureException).not.toHaveBeenCalled();
});

test("a download that was tampered with is discarded, and the next check tries again", async () => {
  publish("2.0.0", { content: buildRelease("evil") });
  const { captureException, updater } = runAppImage();
  const failed = reach(updater, "error");
  updater.start();
  // The failure keeps the version published when the download began, so the state still names
  // 2.0.0.
  expect(await failed).toMatchObject({ message: expect.stringContaining("damaged"), updateVersion: "2.0.0" });
  const report = { fingerprint: ["desktop-updater", "appimage", "checksum_mismatch"] };
  expect(captureException).toHaveBeenCalledExactlyOnceWith(expect.any(Error), expect.objectContaining(report));
  // The phase is "error", so this quit installs nothing. The listing also includes names that
  // begin with a dot, so a leftover download would show up in it.
  updater.prepareForQuit();
  expect(readdirSync(folder)).toEqual(["Orvane-1.0.0.AppImage"]);

  publish("2.0.0");
  const ready = reach(updater, "ready");
  // "error" doesn't block a new check, and a quit that was prepared doesn't either.
  updater.checkNow();
  await ready;
  updater.stop();
});

test.each([
  ["breaks off", () => files.set("/mirror", BROKEN_OFF), "broke off", "broken_off"],
  ["can't be saved", () => rmSync(folder, { recursive: true }), "permission in", "ENOENT"],
])("a download that %s tells the user why, and reports the error's code", async (_name, spoil, text, code) => {
  publish("2.0.0");
  const { captureException, updater } = runAppImage();
  // Runs after `publish`, whose "/mirror" entry it may replace, and after `runAppImage`, which
  // still needs the folder to write its file.
  spoil();
  const failed = reach(updater, "error");
  updater.checkNow();
  expect(await failed).toMatchObject({ message: expect.stringContaining(text) });
  // The error's code is the last part of the fingerprint, so different causes are reported as
  // different groups.
  expect(captureException.mock.lastCall?.[1].fingerprint.at(-1)).toBe(code);
});

// The running version is 1.0.0, so both an equal release and 0.9.0 count as up to date. The server
// error needs no preparation, since an empty `files` already answers 503.
test.each([
  ["no newer release", () => publish("1.0.0"), "idle", "Orvane is up to date."],
  ["an older release", () => publish("0.9.0"), "idle", "Orvane is up to date."],
  ["a server error", () => {}, "error", "The update server answered with status 503."],
  ["a redirect", describeElsewhere, "error", "The update server answered with status 302."],
  [
    "a web page",
    () => files.set(`/${process.arch}.json`, "<html>"),
    "error",
    "The update server's answer can't be used.",
  ],
  [
    "an answer that breaks off",
    () => files.set(`/${process.arch}.json`, BROKEN_OFF),
    "error",
    "Orvane couldn't reach its update server.",
  ],
  ["an answer that never ends", keepChecksWaiting, "error", "Orvane couldn't reach its update server."],
] as const)("a check by hand shows what it found: %s", async (_name, prepare, phase, message) => {
  prepare();
  const { updater } = runAppImage();
  const end = reach(updater, phase);
  // True only says that the check was requested; its result comes later through the listeners.
  expect(updater.checkNow()).toBe(true);
  // No version is published before a newer release is found, so it stays null in all these cases.
  expect(await end).toMatchObject({ message, updateVersion: null });
});

test("a regular check that finds nothing stays silent, even if the user requests one meanwhile", async () => {
  publish("1.0.0");
  const { updater } = runAppImage();
  const end = reach(updater, "idle");
  updater.start();
  // The check from `start` is still running, so this one returns at once and its wish for a
  // visible result is dropped.
  updater.checkNow();
  expect(await end).toMatchObject({ message: null });
  updater.stop();
});

test("an install that fails keeps the running version and starts nothing", async () => {
  publish("2.0.0");
  const { relaunch, updater } = runAppImage();
  const ready = reach(updater, "ready");
  updater.checkNow();
  await ready;
  updater.requestQuitAndInstall();
  // The finished download waits under this name until the quit. Without it the installation
  // throws, and the restart is skipped although it was requested.
  rmSync(join(folder, ".Orvane-1.0.0.AppImage.update"));
  updater.prepareForQuit();
  expect(existsSync(join(folder, "Orvane-1.0.0.AppImage"))).toBe(true);
  expect(relaunch).not.toHaveBeenCalled();
});

// The trailing newline of "deb\n" must be trimmed. In the last case the package type is there but
// not read, because an unpackaged client is sorted out first.
test.each([
  ["deb\n", true, resolveSystemUpdateCommand("deb")],
  [null, true, null],
  ["deb", false, null],
])(
  "a client with package type %j (packaged: %s) never updates itself, even if another AppImage has started it",
  (kind, isPackaged, systemUpdateCommand) => {
    if (kind) writeFileSync(join(folder, "package-type"), kind);
    const app = { getVersion: () => "1.0.0", isPackaged };
    // APPDIR is a subfolder that doesn't contain the client's resources, so APPIMAGE belongs to
    // another program and must not be overwritten.
    const env = { APPDIR: mkdtempSync(join(folder, "editor-")), APPIMAGE: "/apps/Editor.AppImage" };
    const updater = createDesktopLinuxUpdater({ app, argv: [], env, resourcesPath: folder });
    expect(updater.getState()).toMatchObject({ isSupported: false, phase: "unavailable", systemUpdateCommand });
    expect([updater.isAvailable(), updater.checkNow(), updater.requestQuitAndInstall()]).toEqual([false, false, false]);
  },
);

test("an unknown package type is refused, and an rpm's command fits the system", () => {
  writeFileSync(join(folder, "package-type"), "snap\n");
  const app = { getVersion: () => "1.0.0", isPackaged: true };
  expect(() => createDesktopLinuxUpdater({ app, argv: [], env: {}, resourcesPath: folder })).toThrow(
    "Unexpected Linux package type: snap",
  );
  // The second argument is given, so the result doesn't depend on whether this computer has
  // zypper.
  expect(resolveSystemUpdateCommand("rpm", true)).toContain("zypper");
  expect(resolveSystemUpdateCommand("rpm", false)).toContain("dnf");
});

test("an AppImage updates itself even without APPDIR", () => {
  const env = { APPIMAGE: join(folder, "Orvane.AppImage") };
  const app = { getVersion: () => "1.0.0", isPackaged: true };
  expect(createDesktopLinuxUpdater({ app, argv: [], env, resourcesPath: folder }).isAvailable()).toBe(true);
});
