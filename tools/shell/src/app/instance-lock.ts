import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from "node:fs";
import { join } from "node:path";
import { lockFile } from "./lock-file.ts";

export interface InstanceLock {
  /** Takes the lock, or returns false and sends this process's command line and data to the process that holds it. */
  request(data?: unknown): boolean;
  release(): void;
}

export interface Newcomer {
  argv: string[];
  workingDirectory: string;
  data?: unknown;
}

/** Allows one instance for each data folder. Synchronous, as a second instance usually ends right after the call. */
export function createInstanceLock(dataDir: () => string, onNewcomer: (newcomer: Newcomer) => void): InstanceLock {
  let release: (() => void) | null = null;
  return {
    request(data) {
      if (release) return true;
      const inbox = join(dataDir(), "newcomers");
      mkdirSync(inbox, { recursive: true, mode: 0o700 });
      const lock = lockFile(join(dataDir(), "instance-lock"));
      if (!lock) {
        announce(inbox, data);
        return false;
      }
      // Drops messages that were meant for an earlier instance.
      takeAnnouncements(inbox);
      const watcher = watch(inbox, { persistent: false }, () => takeAnnouncements(inbox).forEach(onNewcomer));
      release = () => {
        watcher.close();
        lock.release();
      };
      return true;
    },
    release() {
      release?.();
      release = null;
    },
  };
}

function announce(inbox: string, data: unknown): void {
  const newcomer: Newcomer = { argv: sortArguments(process.argv), workingDirectory: process.cwd(), data };
  const draft = join(inbox, `${Date.now()}-${randomUUID()}`);
  writeFileSync(draft, JSON.stringify(newcomer), { mode: 0o600 });
  renameSync(draft, `${draft}.json`);
}

/**
 * Sorts the arguments as Chromium passes them on: switches first, with one of its own. A client that needs the original
 * order also passes the arguments in `data`.
 */
function sortArguments([program = "", ...args]: readonly string[]): string[] {
  const isSwitch = (arg: string) => arg.startsWith("--");
  const others = args.filter((arg) => !isSwitch(arg));
  return [program, ...args.filter(isSwitch), "--original-process-start-time=0", ...others];
}

function takeAnnouncements(inbox: string): Newcomer[] {
  const files = readdirSync(inbox).filter((name) => name.endsWith(".json"));
  return files.sort().map((name) => {
    const newcomer: Newcomer = JSON.parse(readFileSync(join(inbox, name), "utf8"));
    rmSync(join(inbox, name));
    return newcomer;
  });
}
