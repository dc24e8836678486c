import { fork } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { DesktopInitPhase } from "@orvane/forgebay-core/init-contract/phases";
import { buildMachineEnvironment } from "../machines/build-machine-environment.ts";
import type { MachinePort } from "../model/model.ts";
import type { MachineThread } from "./describe-threads.ts";
import { killPrograms } from "./kill-programs.ts";
import type { BundleDelivery } from "./open-bundle.ts";

/** What a machine tells its service. */
export type MachineReport =
  /** The machine waits for the bundle, whose key has to be encrypted with this public key. */
  | { kind: "key"; publicKeyBase64: string }
  | { kind: "phase"; phase: DesktopInitPhase }
  | {
      kind: "ready";
      branch: string;
      connections: Record<string, string> | undefined;
      ports: MachinePort[];
      threads: MachineThread[];
    }
  /** The machine's ports have changed. */
  | { kind: "ports"; ports: MachinePort[] }
  /** The output of the project's programs has changed, or whether they run. */
  | { kind: "setup"; thread: MachineThread }
  | { kind: "failed"; message: string };

/** Has a machine start or stop its programs, once its project has come. */
export type MachineOrder = "start" | "stop";

export interface PracticeMachine {
  readonly homeDir: string;
  tell(order: MachineOrder): void;
  deliver(bundle: Pick<BundleDelivery, "content" | "keyEnvelope" | "manifest">): void;
  /** Ends all that runs on it, and removes its folder. */
  end(): Promise<void>;
  /**
   * Ends all that runs on it. A machine that is started later in the same place finds the project as it was. If the
   * project hasn't run yet, also removes the folder.
   */
  rest(): Promise<void>;
}

/** The file that holds what it takes to start a machine again. It is in the machine's folder once the project runs. */
export const PROJECT_FILE = "project.json";

const ENTRY = join(import.meta.dirname, "machine-process.ts");
const PATIENCE_MS = 5_000;

/** Starts a machine for a project's bundle: a process with its own folder, and with `address` as its localhost. */
export function startPracticeMachine({
  address,
  alias,
  onReport,
  place,
}: {
  address: string;
  alias: string;
  onReport(report: MachineReport): void;
  /** The machine's folder, if it is to outlive this service. */
  place?: string;
}): PracticeMachine {
  const folder = place ?? mkdtempSync(join(tmpdir(), "machine-"));
  mkdirSync(folder, { mode: 0o700, recursive: true });
  const homeDir = join(folder, "home");
  const child = fork(ENTRY, [address, alias, place ? "stays" : "goes"], {
    cwd: folder,
    // Keeps a terminal's Ctrl+C from the machine: the service gets it, and ends the machine in its turn.
    detached: true,
    env: { ...buildMachineEnvironment({ address, homeDir }), TMPDIR: join(folder, "tmp") },
    execArgv: [],
    stdio: ["pipe", "ignore", "pipe", "ipc"],
  });
  let log = "";
  child.stderr!.setEncoding("utf8").on("data", (text: string) => {
    log = (log + text).slice(-2_000);
  });
  child.on("message", (report: MachineReport) => onReport(report));
  const exited = Promise.withResolvers<void>();
  child.once("exit", () => exited.resolve());
  child.on("error", (error) => {
    log += error.message;
    // The process never started, so there is no "exit" event.
    if (!child.pid) exited.resolve();
  });
  const ended = exited.promise.then(() => {
    killPrograms(homeDir);
    onReport({ kind: "failed", message: `The machine has ended. ${log}`.trim() });
  });

  return {
    homeDir,
    tell(order) {
      if (child.connected) child.send(order);
    },
    deliver({ content, ...opening }) {
      child.send(opening);
      // Ignores failures: the machine reports what is wrong with the content.
      pipeline(content, child.stdin!).catch(() => {});
    },
    async end() {
      await stop();
      await removeFolder();
    },
    async rest() {
      await stop();
      if (!existsSync(join(folder, PROJECT_FILE))) await removeFolder();
    },
  };

  async function stop(): Promise<void> {
    if (child.connected) child.disconnect();
    const timer = setTimeout(() => child.kill("SIGKILL"), PATIENCE_MS);
    await ended;
    clearTimeout(timer);
  }

  function removeFolder(): Promise<void> {
    return rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
