import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { availableParallelism, totalmem } from "node:os";
import { join } from "node:path";
import { type DesktopInitPhase, isDesktopInitWorkflowOwnedPhase } from "@orvane/forgebay-core/init-contract/phases";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { enterInitPhase } from "../backend/enter-init-phase.ts";
import type { InitJob, Machine } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";
import { isForeignMachine } from "./find-machine-folder.ts";
import { markPrograms } from "./kill-programs.ts";
import { renewSetup } from "./renew-setup.ts";
import {
  type MachineReport,
  PROJECT_FILE,
  type PracticeMachine,
  startPracticeMachine,
} from "./start-practice-machine.ts";

export interface PracticeMachines {
  /** A machine's home folder, which has the project in a folder with the machine's alias as its name. */
  homeOf(machine: Pick<Machine, "instanceId">): string | undefined;
  close(): Promise<void>;
}

const LOOK_MS = 500;

interface Takeover extends PracticeMachine {
  instanceId: string;
  place: string | undefined;
  /** The id of the machine's public key while the machine waits for the bundle, else null. */
  keyId: string | null;
  isStopped: boolean;
  /** Set when the machine has failed: it then rests until somebody wakes it. */
  hasFailed?: true;
}

/** Runs a machine for each init job whose bundle was committed, until the machine is deleted. */
export function createPracticeMachines({
  addressOf,
  findFolder,
  storage,
  store,
}: {
  /** The address at which a machine's programs listen. */
  addressOf(machine: Pick<Machine, "instanceId">): string;
  /**
   * Returns a new machine's folder, from which the machine starts again after a restart of the service. Without this
   * function, machines end with the service.
   */
  findFolder: ((instanceId: string) => string) | undefined;
  storage: ObjectStorage;
  store: Store;
}): PracticeMachines {
  const { model } = store;
  let timer: NodeJS.Timeout | undefined;
  const takeovers = new Map<string, Takeover>();
  const goingJobs = new Set<InitJob>();
  const stopWatching = store.watch(follow);
  follow();

  return {
    homeOf: (machine) => [...takeovers.values()].find(({ instanceId }) => instanceId === machine.instanceId)?.homeDir,
    async close() {
      stopWatching();
      clearTimeout(timer);
      const machines = [...takeovers.values()];
      takeovers.clear();
      await Promise.all(machines.map((machine) => machine.rest()));
    },
  };

  function follow(): void {
    if (model.initStepMs !== undefined) return;
    for (const job of model.initJobs) {
      if (goingJobs.has(job)) continue;
      const machine = findMachine(job);
      if (takeovers.get(job.jobId)?.hasFailed && machine && machine.power !== "sleeping") takeovers.delete(job.jobId);
      const takeover = takeovers.get(job.jobId);
      const isComplete = job.phase === "complete";
      const isRemote = isComplete || isDesktopInitWorkflowOwnedPhase(job.phase as DesktopInitPhase);
      const needsMachine = isRemote && !!job.uploadManifest;
      const place = takeover ? undefined : findPlace(job);
      // The machine belongs to another user of this service, such as root.
      if (place === null) continue;
      if (place && findMarkedProcesses(markPrograms(join(place, "home"))).length > 0) {
        // Its programs still run: an earlier service is ending them, or a second service uses the machine.
        clearTimeout(timer);
        timer = setTimeout(follow, LOOK_MS).unref();
        continue;
      }
      // The machine was deleted, or it can't start because both its folder and its bundle are gone.
      const isLost = needsMachine && (takeover ? isComplete && !machine : !place && !readBundle(job));
      if (job.phase === "destroying" || isLost) void destroy(job);
      else if (needsMachine && !takeover) start(job, place);
      else if (takeover?.keyId && takeover.keyId === job.keyEnvelope?.remotePublicKeyId) deliver(job, takeover);
      else if (takeover) stopOrStart(takeover, machine);
    }
  }

  function stopOrStart(takeover: Takeover, machine: Machine | undefined): void {
    const isStopped = !!machine?.stoppedPorts || machine?.power === "sleeping";
    if (isStopped === takeover.isStopped) return;
    takeover.isStopped = isStopped;
    takeover.tell(isStopped ? "stop" : "start");
    // Empties the list: sample machines get these ports back when they start, but this machine reports its own.
    if (machine?.stoppedPorts) machine.stoppedPorts = [];
  }

  function start(job: InitJob, restingPlace: string | undefined): void {
    // Each machine needs a loopback address of its own, and /proc to see what listens there.
    if (process.platform !== "linux") {
      store.change(() => fail(job, "Only on Linux can this service make a machine of a project."));
      return;
    }
    // A machine that starts again has no ports until its programs have started.
    const known = findMachine(job);
    if (known) Object.assign(known, { ports: [], stoppedPorts: undefined });
    const instanceId = known?.instanceId ?? `inst-${randomUUID()}`;
    const onReport = (report: MachineReport) => {
      // Machines that were given up may still report.
      if (takeovers.get(job.jobId) === takeover) store.change(() => hear(job, takeover, report));
    };
    const place = restingPlace ?? findFolder?.(instanceId);
    const machine = startPracticeMachine({ address: addressOf({ instanceId }), alias: job.alias, onReport, place });
    const takeover: Takeover = { ...machine, instanceId, place, keyId: null, isStopped: false };
    takeovers.set(job.jobId, takeover);
  }

  function deliver(job: InitJob, takeover: Takeover): void {
    takeover.keyId = null;
    const { keyEnvelope, uploadManifest: manifest } = job;
    takeover.deliver({ content: readBundle(job)!, keyEnvelope, manifest });
  }

  function hear(job: InitJob, takeover: Takeover, report: MachineReport): void {
    if (report.kind === "ports" || (report.kind === "ready" && job.phase === "complete")) {
      const machine = findMachine(job)!;
      machine.ports = report.ports;
      if (report.kind === "ready") {
        machine.connections = report.connections;
        machine.folder = takeover.place;
      }
    } else if (report.kind === "setup") {
      renewSetup(model, findMachine(job)!, report.thread);
    } else if (report.kind === "phase") {
      // A machine that is woken reports these phases again, but its job stays complete.
      if (job.phase !== "complete") enterInitPhase(job, report.phase, { storage, store });
    } else if (report.kind === "key") {
      takeover.keyId = `key_${randomUUID()}`;
      job.phase = "awaiting_decrypt_key_envelope";
      job.remoteDecryptPublicKey = { id: takeover.keyId, publicKeyBase64: report.publicKeyBase64 };
      // An earlier envelope was wrapped for another machine's key.
      delete job.keyEnvelope;
      Object.assign(job.uploadManifest!.encryption, NO_ENVELOPE);
    } else if (report.kind === "ready") {
      const machine = describeMachine(job, takeover, report);
      const { alias, instanceId, providerInstanceId } = machine;
      model.machines.push(machine);
      for (const thread of report.threads) model.threads.push({ ...thread, id: `th_${randomUUID()}`, instanceId });
      job.providerState = { instanceId, providerInstanceId, canonicalWorkdir: `~/${alias}` };
      enterInitPhase(job, "complete", { storage, store });
    } else if (job.phase === "complete" && takeover.place) {
      layToRest(takeover, findMachine(job)!, report.message);
    } else {
      takeovers.delete(job.jobId);
      void takeover.end();
      // A machine that ran without a lasting folder can't start again.
      if (job.phase === "complete") return void destroy(job);
      fail(job, report.message);
    }
  }

  /** Keeps a failed machine's folder, since what it holds is the person's, and lets people wake it. */
  function layToRest(takeover: Takeover, machine: Machine, message: string): void {
    // Ignores the second failure, which the machine reports when it ends.
    if (takeover.hasFailed) return;
    takeover.hasFailed = true;
    void takeover.rest();
    Object.assign(machine, { power: "sleeping", ports: [] });
    const at = Date.now();
    const text = `${message}\n\n“Wake up” starts it again, with all that it holds.`;
    renewSetup(model, machine, { entries: [{ kind: "answer", at, text }], status: "waiting", updatedAt: at });
  }

  async function destroy(job: InitJob): Promise<void> {
    if (goingJobs.has(job)) return;
    goingJobs.add(job);
    const takeover = takeovers.get(job.jobId);
    takeovers.delete(job.jobId);
    await takeover?.end();
    store.change(() => {
      const isOther = ({ instanceId }: Pick<Machine, "instanceId">) => instanceId !== job.providerState?.instanceId;
      model.machines = model.machines.filter(isOther);
      model.threads = model.threads.filter(isOther);
      enterInitPhase(job, "destroyed", { storage, store });
    });
    goingJobs.delete(job);
  }

  function findMachine({ providerState }: InitJob): Machine | undefined {
    return model.machines.find(({ instanceId }) => instanceId === providerState?.instanceId);
  }

  /** The folder from which a machine can start again. Null if it's another user's, undefined if there is none. */
  function findPlace(job: InitJob): string | null | undefined {
    const machine = job.phase === "complete" && findMachine(job);
    if (!machine || !findFolder) return undefined;
    // Machines of earlier versions have no `folder`.
    const place = machine.folder ?? `/var/tmp/orvane-${machine.instanceId}`;
    if (isForeignMachine(place)) return null;
    return existsSync(join(place, PROJECT_FILE)) ? place : undefined;
  }

  function readBundle({ uploadManifest }: InitJob): AsyncIterable<Buffer> | null {
    return storage.read(readText(readRecord(uploadManifest?.object).key));
  }
}

const NO_ENVELOPE = { keyEnvelopeStatus: "not_requested", remotePublicKeyId: null, envelopeSha256: null };

function fail(job: InitJob, message: string): void {
  Object.assign(job, { phase: "failed_recoverable", status: "paused_recoverable", lastError: { message } });
}

function describeMachine(
  { alias, ownerId, projectFingerprint: fingerprint, projectId }: InitJob,
  { instanceId, place }: Takeover,
  { branch, connections, ports }: Extract<MachineReport, { kind: "ready" }>,
): Machine {
  return {
    instanceId,
    ownerId,
    alias,
    provider: "e2b",
    providerInstanceId: instanceId.replace("inst", "sbx"),
    power: "running",
    size: `${availableParallelism()} cores · ${Math.round(totalmem() / 1024 ** 3)} GB`,
    project: { id: projectId, fingerprint, name: alias, branch },
    initStatus: "complete",
    ports,
    connections,
    folder: place,
  };
}
