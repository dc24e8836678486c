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
  /** It waits for the bundle, with its key wrapped for this one. */
  | { kind: "key"; publicKeyBase64: string }
  | { kind: "phase"; phase: DesktopInitPhase }
  | {
      kind: "ready";
      branch: string;
      connections: Record<string, string> | undefined;
      ports: MachinePort[];
      threads: MachineThread[];
    }
  /** They have changed since. */
  | { kind: "ports"; ports: MachinePort[] }
  /** So has what its programs write, or whether they run. */
  | { kind: "setup"; thread: MachineThread }
  | { kind: "failed"; message: string };

/** For its programs, once its project has come. */
export type MachineOrder = "start" | "stop";

export interface PracticeMachine {
  readonly homeDir: string;
  tell(order: MachineOrder): void;
  deliver(bundle: Pick<BundleDelivery, "content" | "keyEnvelope" | "manifest">): void;
  /** Ends all that runs on it, and removes its folder. */
  end(): Promise<void>;
  /** Ends all that runs on it. Whoever starts one in the same place finds the project as it was. */
  rest(): Promise<void>;
}

/** In a machine's folder, once its project runs: what it takes to start it again. */
export const PROJECT_FILE = "project.json";

const ENTRY = join(import.meta.dirname, "machine-process.ts");
const PATIENCE_MS = 5_000;

/** A machine that takes a project's bundle over: a process with a folder of its own, whose programs use one address. */
export function startPracticeMachine({
  address,
  alias,
  onReport,
  place,
}: {
  address: string;
  alias: string;
  onReport(report: MachineReport): void;
  /** Its folder, if it is to outlive this service. */
  place?: string;
}): PracticeMachine {
  const folder = place ?? mkdtempSync(join(tmpdir(), "machine-"));
  mkdirSync(folder, { mode: 0o700, recursive: true });
  const homeDir = join(folder, "home");
  const child = fork(ENTRY, [address, alias, place ? "stays" : "goes"], {
    cwd: folder,
    // A terminal's Ctrl+C is for the service, which ends it in its order.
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
    // It never began.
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
      // Whatever is wrong with the content, the machine says so.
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
