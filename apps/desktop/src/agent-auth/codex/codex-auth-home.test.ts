import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  commitManagedCodexAuthJson,
  prepareFreshManagedCodexAuthHome,
  removeManagedCodexAuthHome,
} from "./codex-auth-home.ts";

let root: string;
let home: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "auth-home-"));
  home = join(root, "codex/auth");
});
afterEach(() => rmSync(root, { recursive: true }));

test("a new sign-in replaces everything in its Codex home", async () => {
  await commitManagedCodexAuthJson(home, "first");
  writeFileSync(join(home, "history"), "");
  await Promise.all([commitManagedCodexAuthJson(home, "second"), commitManagedCodexAuthJson(home, "third")]);
  expect(readdirSync(home)).toEqual(["auth.json"]);
  expect(readFileSync(join(home, "auth.json"), "utf8")).toMatch(/second|third/);
  expect(readdirSync(join(root, "codex"))).toEqual(["auth"]);
});

test("a sign-in that can't be moved into place leaves the earlier one", async () => {
  await commitManagedCodexAuthJson(home, "first");
  const fresh = await prepareFreshManagedCodexAuthHome(home);
  rmSync(fresh.authHomeDir, { recursive: true });
  await expect(fresh.commit()).rejects.toThrow("ENOENT");
  expect(readFileSync(join(home, "auth.json"), "utf8")).toBe("first");

  mkdirSync(fresh.authHomeDir);
  await fresh.rollback();
  expect(existsSync(fresh.authHomeDir)).toBe(false);
});

test("a sign-in or sign-out removes what a killed client has left, but not a running sign-in's files", async () => {
  const leave = () => mkdirSync(join(root, "codex/.auth-backup-1-a"), { recursive: true });
  leave();
  const fresh = await prepareFreshManagedCodexAuthHome(home);
  expect(readdirSync(join(root, "codex"))).toEqual([basename(fresh.authHomeDir)]);
  leave();
  await removeManagedCodexAuthHome(home);
  expect(readdirSync(join(root, "codex"))).toEqual([basename(fresh.authHomeDir)]);
  await fresh.commit();
  expect(readdirSync(join(root, "codex"))).toEqual(["auth"]);
});
