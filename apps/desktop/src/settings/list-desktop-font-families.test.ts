/*
 * Runs the font lookup against shell scripts that stand in for the system's font programs. They
 * lie in a temporary directory that is the whole PATH, so the machine's own fonts have no
 * influence. Each test imports the module itself, after the reset, to start without an earlier
 * lookup.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

let programs: string;

beforeEach(() => {
  programs = mkdtempSync(join(tmpdir(), "font-programs-"));
  vi.stubEnv("PATH", programs);
  // The list is kept for the life of the module.
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(programs, { recursive: true, force: true });
});

function install(name: string, output: string, exitCode = 0): void {
  writeFileSync(join(programs, `${name}.out`), output);
  // "$0" is the script's own path, so its output and log lie beside it. `cat` needs its full path
  // because PATH holds only the temporary directory.
  const script = `#!/bin/sh\necho run >>"$0.log"\n/bin/cat "$0.out"\nexit ${exitCode}\n`;
  writeFileSync(join(programs, name), script, { mode: 0o755 });
}

test.each([
  ["linux", {}, []],
  [
    "linux",
    {
      "fc-list":
        'Noto Color Emoji\nmenlo\r\n.Zed Mono,Äther Code\nDejaVu Sans\n"Braille Mono"\nzed mono\nLastResort Mono\nType\\-Mono\n',
    },
    ["Äther Code", "Type-Mono", "Zed Mono"],
  ],
  [
    "darwin",
    {
      "fc-list": "Meslo LG\n",
      system_profiler: "    Font:\n      Family: Hack Mono\n      Family: Helvetica\nFamily: Not Mono\n",
    },
    ["Hack Mono", "Meslo LG"],
  ],
  [
    "win32",
    { "powershell.exe": '["Consolas (TrueType)","Lucida Console Bold (TrueType)","Arial"]' },
    ["Lucida Console Bold"],
  ],
  ["win32", { "powershell.exe": '"Fixedsys (TrueType)"' }, ["Fixedsys"]],
  ["win32", { "powershell.exe": "no JSON, Mono" }, []],
] as const)("on %s with %j the common families are followed by %j", async (platform, sources, detected) => {
  for (const [name, output] of Object.entries(sources)) install(name, output);
  const { listDesktopFontFamilies } = await import("./list-desktop-font-families.ts");
  const families = await listDesktopFontFamilies(platform);
  expect(families.slice(0, 20)).toContain("Menlo");
  // The 20 common families come first, so the rest is what was detected. "menlo" and "Consolas
  // (TrueType)" are missing here because they match common names.
  expect(families.slice(20)).toEqual(detected);
});

test("fonts that the system takes long to list are included in later calls", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  install("system_profiler", "      Family: Hack Mono\n");
  // Loops until the ".done" file exists, which keeps the lookup open past the four seconds
  // advanced below.
  const wait = `#!/bin/sh\nwhile [ ! -e "$0.done" ]; do :; done\n/bin/cat "$0.out"\n`;
  writeFileSync(join(programs, "system_profiler"), wait, { mode: 0o755 });
  const { listDesktopFontFamilies } = await import("./list-desktop-font-families.ts");
  const first = listDesktopFontFamilies("darwin");
  await vi.advanceTimersByTimeAsync(4_000);
  expect(await first).toHaveLength(20);
  writeFileSync(join(programs, "system_profiler.done"), "");
  vi.useRealTimers();
  await vi.waitFor(async () => expect(await listDesktopFontFamilies("darwin")).toContain("Hack Mono"));
});

test("a font source that fails adds no fonts, and is asked only once", async () => {
  install("fc-list", "Broken Mono\n", 1);
  const { listDesktopFontFamilies } = await import("./list-desktop-font-families.ts");
  // Both calls start before any answer, so they must share one lookup.
  const [first] = await Promise.all([listDesktopFontFamilies("linux"), listDesktopFontFamilies("linux")]);
  expect(first).toHaveLength(20);
  // Changes only this caller's array; the next call still has to give 20.
  first.pop();
  expect(await listDesktopFontFamilies("linux")).toHaveLength(20);
  // One line in the log for three calls: a failed lookup is kept as well.
  expect(readFileSync(join(programs, "fc-list.log"), "utf8")).toBe("run\n");
});
