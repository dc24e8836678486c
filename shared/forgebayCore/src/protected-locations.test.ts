import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { judgeLocation } from "./protected-locations.ts";

test("files with sign-ins, the client's own included, are personal, but not blocked", async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "places-")));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  vi.stubEnv("XDG_CONFIG_HOME", join(home, "moved"));
  const personal = [
    ".config/Orvane/desktop-auth-storage.json",
    ".config/Orvane Dev/desktop-auth-storage.json",
    "Library/Application Support/Orvane/desktop-auth-storage.enc",
    "AppData/Roaming/Orvane/desktop-auth-storage.json",
    "moved/Orvane/desktop-auth-storage.json",
    ".cargo/credentials.toml",
    ".claude.json",
    ".config/gcloud/credentials.db",
    "dotfiles/my.cnf",
  ];
  const ordinary = [
    ".cargo/config.toml",
    ".npmrc",
    "dotfiles/notes.md",
    "shop/.pgpass",
    "shop/.cargo/credentials.toml",
  ];
  for (const name of [...personal, ...ordinary]) {
    mkdirSync(join(home, dirname(name)), { recursive: true });
    writeFileSync(join(home, name), "");
  }
  symlinkSync("dotfiles/my.cnf", join(home, ".my.cnf"));

  const judge = (name: string) => judgeLocation(join(home, name), { home, userDataPath: join(home, "data") });
  const harmless = { isBlocked: false, isSensitive: false };
  for (const name of personal) expect(await judge(name), name).toMatchObject({ ...harmless, isPersonal: true });
  for (const name of [...ordinary, "dotfiles", "shop"])
    expect(await judge(name), name).toMatchObject({ ...harmless, isPersonal: false });
  expect(await judge(relative(home, "/proc/1/environ"))).toMatchObject({ ...harmless, holdsSignIns: true });
});
