/*
 * Runs the installation in a temporary home folder, with npm replaced by a script that logs its
 * arguments and then acts on the word in the file "behaviour" beside it. A test sets that word
 * with write, before or even during a run, calls ensure, and checks the returned path, the logged
 * calls, the versions folder and the reported installing states. The home folder and the list of
 * states are renewed for each test.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ensureManagedCodexLauncher } from "./ensure-managed-codex-launcher.ts";

/**
 * A copy of the text rather than an import, so a change to the message in the code makes these
 * tests fail.
 */
const FAILED = "Orvane couldn’t install Codex on this computer. Try again.";
/**
 * Relative to a version's folder, and also the package's key in the lock file. With platform and
 * processor appended, as in codex-linux-x64, it is the folder of the program itself.
 */
const PACKAGE = "node_modules/@openai/codex";

/** Notes how it was called, then does what its file "behaviour" says. */
const FAKE_NPM = `
  const { appendFileSync, mkdirSync, readFileSync, realpathSync, writeFileSync } = require("node:fs");
  const args = process.argv.slice(2), prefix = args[args.indexOf("--prefix") + 1];
  if (prefix !== realpathSync(prefix)) throw new Error("Missing: STAGE from lock file");
  const program = prefix + "/${PACKAGE}-" + process.platform + "-" + process.arch;
  const readBehaviour = () => readFileSync(__dirname + "/behaviour", "utf8");
  const behaviour = readBehaviour();
  if (behaviour === "slow") mkdirSync(program + "/vendor", { recursive: true });
  appendFileSync(__dirname + "/calls", JSON.stringify(args.map((arg) => (arg === prefix ? "STAGE" : arg))) + "\\n");
  if (behaviour === "hang") setInterval(() => {}, 1000);
  else if (behaviour === "fail") { console.log("no such package "); process.exitCode = 1; }
  else if (behaviour === "slow") {
    const timer = setInterval(() => {
      if (readBehaviour() !== "install") return;
      clearInterval(timer);
      install();
    }, 20);
  } else install();
  function install() {
    const { dependencies } = JSON.parse(readFileSync(prefix + "/package.json"));
    const { packages } = JSON.parse(readFileSync(prefix + "/package-lock.json"));
    const { version } = packages["${PACKAGE}"];
    if (dependencies["@openai/codex"] !== version) throw new Error("The lock file is for another version.");
    mkdirSync(prefix + "/${PACKAGE}/bin", { recursive: true });
    mkdirSync(prefix + "/node_modules/.bin");
    writeFileSync(prefix + "/${PACKAGE}/package.json", JSON.stringify({ version }));
    writeFileSync(prefix + "/${PACKAGE}/bin/codex.js", "");
    if (behaviour !== "no program") mkdirSync(program, { recursive: true });
    if (behaviour !== "no launcher") writeFileSync(prefix + "/node_modules/.bin/codex", "", { mode: 0o755 });
  }
`;

let home: string;
let versions: string;
/**
 * What onInstallingChange was called with, in order, across all calls of ensure in a test.
 */
let installing: boolean[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "codex-"));
  versions = join(home, ".forgebay-dev/codex/versions");
  installing = [];
  write("npm/cli.js", FAKE_NPM);
  write("npm/behaviour", "install");
  // These two variables lead the development lookup to the fake npm, run by the same Node as the
  // tests.
  vi.stubEnv("npm_execpath", join(home, "npm/cli.js"));
  vi.stubEnv("npm_node_execpath", process.execPath);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Takes a path relative to the home folder. It overwrites an existing file, which is how a test
 * changes the behaviour of a fake npm that is already running.
 */
function write(path: string, text: string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
}

function ensure(options: Partial<Parameters<typeof ensureManagedCodexLauncher>[0]> = {}) {
  return ensureManagedCodexLauncher({
    homeDir: home,
    isPackaged: false,
    onInstallingChange: (isInstalling) => installing.push(isInstalling),
    ...options,
  });
}

/**
 * One entry for each start of npm. It throws until the first start has created the file, so tests
 * that don't await the installation call it within vi.waitFor, which tries again.
 */
function readCalls(): string[][] {
  const lines = readFileSync(join(home, "npm/calls"), "utf8").trim().split("\n");
  return lines.map((line) => JSON.parse(line));
}

// The files are put into the folder of version 0.166.0 beforehand. Spaces around the version still
// count as a match, while 0.165.0, cut-off JSON or an absent codex.js each lead to one
// installation.
test.each([
  ["there is none", {}, 1],
  ["it is sound", { "package.json": '{"version":" 0.166.0 "}', "bin/codex.js": "" }, 0],
  ["another version lies in its place", { "package.json": '{"version":"0.165.0"}', "bin/codex.js": "" }, 1],
  ["its manifest is damaged", { "package.json": '{"version":', "bin/codex.js": "" }, 1],
  ["its script is missing", { "package.json": '{"version":"0.166.0"}' }, 1],
])("the CLI is installed only if it is missing or damaged: %s", async (_name, files, installs) => {
  for (const [file, text] of Object.entries(files)) {
    write(`.forgebay-dev/codex/versions/0.166.0/${PACKAGE}/${file}`, text);
  }
  expect(await ensure()).toBe(join(versions, "0.166.0", PACKAGE, "bin/codex.js"));
  // A sound installation is found before anything is reported, so the callback isn't called at
  // all.
  expect(installing).toEqual(installs ? [true, false] : []);
  if (installs) {
    const quiet = ["--loglevel=error", "--progress=false", "--no-audit", "--no-fund"];
    const layout = ["--install-strategy=hoisted", "--bin-links=true"];
    const args = ["ci", "--prefix", "STAGE", "--include=optional", "--ignore-scripts", ...layout, ...quiet];
    expect(readCalls()).toEqual([args]);
  }
});

test("the CLI can be installed when the home folder is a symlink", async () => {
  // The link leads back to the home folder itself. The fake npm throws if its prefix contains a
  // symlink, so this passes only because the installer resolves the versions folder first; the
  // returned path still goes through the link.
  symlinkSync(home, join(home, "link"));
  expect(await ensure({ homeDir: join(home, "link") })).toContain("/link/");
});

test("an installation removes older versions and what a killed one left, but nothing else", async () => {
  const others = [".tmp-0.166.0-0a1b2c3d", "0.150.0", "0.170.0", "notes"];
  for (const name of others) mkdirSync(join(versions, name), { recursive: true });
  const info = vi.spyOn(console, "info").mockImplementation(() => {});
  await ensure();
  // The newer 0.170.0 and "notes", which is no version, stay beside the new 0.166.0.
  expect(readdirSync(versions).sort()).toEqual([...others.slice(2), "0.166.0"].sort());
  // The abandoned stage is missing from the record because it is removed without a log entry,
  // before npm starts.
  expect(info).toHaveBeenCalledWith("[desktop-managed-codex]", {
    status: "removed_old_versions",
    removedVersions: ["0.150.0"],
  });
});

// The three cases fail at different points: on npm's exit code, on the check for the launcher
// after the stage was renamed, and on the check for the program's folder although npm exited with
// 0.
test.each([
  ["npm fails", "fail", /\/cli\.js ci --prefix \S+ .* --no-fund failed: no such package$/],
  ["npm makes no launcher", "no launcher", /ENOENT.*\.bin.codex'/],
  ["npm can't load the program and says nothing", "no program", /ENOENT.*codex-\w+-\w+'/],
])("users see the same message when %s, and the log has the reason", async (_name, behaviour, reason) => {
  write("npm/behaviour", behaviour);
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const cause = expect.objectContaining({ message: expect.stringMatching(reason) });
  await expect(ensure()).rejects.toMatchObject({ message: FAILED, cause });
  const record = { status: "install_failed", error: expect.stringMatching(reason) };
  expect(warn).toHaveBeenCalledWith("[desktop-managed-codex]", record);
  expect(installing).toEqual([true, false]);
  // The stage folder is removed after a failure, too.
  expect(readdirSync(versions).filter((name) => name.startsWith("."))).toEqual([]);
});

test("an installation may take an hour once data has arrived, but only five minutes without any", async () => {
  // Only these two are faked. The fake npm is a process of its own, so its interval keeps running
  // in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  write("npm/behaviour", "hang");
  const silent = ensure();
  silent.catch(() => {});
  await vi.waitFor(() => expect(readCalls()).toHaveLength(1));
  // "hang" creates no folder for the program, so no extra time is granted and the run ends after
  // the first five minutes.
  vi.advanceTimersByTime(5 * 60_000);
  await expect(silent).rejects.toThrow(FAILED);

  write("npm/behaviour", "slow");
  const slow = ensure();
  // "slow" creates a folder inside the program's folder before it notes its call. Once the second
  // call is there, the installer therefore counts data as arrived and allows 5 + 55 = 60 minutes,
  // of which 59 pass here.
  await vi.waitFor(() => expect(readCalls()).toHaveLength(2));
  vi.advanceTimersByTime(59 * 60_000);
  write("npm/behaviour", "install");
  await slow;
});

test("a cancellation ends only the caller's own installation", async () => {
  write("npm/behaviour", "hang");
  const warn = vi.spyOn(console, "warn");
  const [first, second] = [new AbortController(), new AbortController()];
  const canceled = { name: "AbortError", message: "Desktop agent authentication canceled." };
  const running = ensure({ signal: first.signal });
  await vi.waitFor(() => expect(readCalls()).toHaveLength(1));
  const waiting = ensure({ signal: second.signal });
  const patient = ensure();
  // A caller reports true as soon as it finds the CLI missing, even if it then only waits for its
  // turn.
  await vi.waitFor(() => expect(installing).toEqual([true, true, true]));
  second.abort();
  // The first installation still hangs here, so this shows that a waiting caller is let go at
  // once, not when its turn comes.
  await expect(waiting).rejects.toMatchObject(canceled);

  // Has to come before the abort: the next installation starts as soon as the first has ended, and
  // reads the file then.
  write("npm/behaviour", "install");
  first.abort();
  await expect(running).rejects.toMatchObject(canceled);
  await patient;
  // One start for the canceled first caller and one for the patient one. The second caller's turn
  // ends before it gets to npm.
  expect(readCalls()).toHaveLength(2);
  expect(readdirSync(versions)).toEqual(["0.166.0"]);
  expect(warn).not.toHaveBeenCalled();
});

test("an installed client uses only what it brings along", async () => {
  const accountScope = { accountKey: "ab".repeat(32) };
  const resourcesPath = join(home, "resources");
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Fails although npm_execpath still points to a working fake npm, since an installed client
  // blanks that variable for its lookup.
  await expect(ensure({ isPackaged: true, resourcesPath, accountScope })).rejects.toThrow(FAILED);
  expect(warn.mock.lastCall?.[1].error).toMatch(/^Unable to locate npm for managed Codex install\./);

  const assets = join(import.meta.dirname, "../../../../shared/forgebayCore/assets/managed-codex-install");
  for (const file of ["package.json", "package-lock.json"]) {
    write(`resources/managed-codex-install/${file}`, readFileSync(join(assets, file), "utf8"));
  }
  const script = "resources/node-runtime/lib/node_modules/npm/bin/npm-cli.js";
  write(script, FAKE_NPM);
  write(join(dirname(script), "behaviour"), "install");
  // Stands in for the packaged Node. It hands over to the real one only if --use-system-ca is the
  // first argument, and otherwise exits with 1, which would fail the installation.
  write("resources/node-runtime/node", `#!/bin/sh\n[ "$1" = --use-system-ca ] && exec "${process.execPath}" "$@"\n`);
  chmodSync(join(home, "resources/node-runtime/node"), 0o755);
  const entryPath = await ensure({ isPackaged: true, resourcesPath, accountScope });
  // With an account, the versions lie in that account's folder instead of directly in the state
  // folder.
  const codexDir = join(home, ".forgebay-dev/accounts", accountScope.accountKey, "codex");
  expect(entryPath).toBe(join(codexDir, "versions/0.166.0", PACKAGE, "bin/codex.js"));
});
