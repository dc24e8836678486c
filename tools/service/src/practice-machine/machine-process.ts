import { generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import { chownSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { readdir, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { MachinePort } from "../model/model.ts";
import { createPortFinder } from "./create-port-finder.ts";
import { describeConnections } from "./describe-connections.ts";
import { describeConversation, describeSetup, type MachineThread } from "./describe-threads.ts";
import { killPrograms, markPrograms } from "./kill-programs.ts";
import { openBundle } from "./open-bundle.ts";
import { type RebuiltProject, rebuildProject } from "./rebuild-project.ts";
import { hasEnded } from "./run-commands.ts";
import { NOBODY, type PostgresServer, startPostgres } from "./start-postgres.ts";
import { type MachineOrder, type MachineReport, PROJECT_FILE } from "./start-practice-machine.ts";
import { type ProjectRun, startProject, waitForApp } from "./start-project.ts";

/** The pause between two checks of what runs. It grows while nothing changes. */
const [SHORTEST_PAUSE_MS, LONGEST_PAUSE_MS] = [500, 2_500];

// This process is a machine: whatever it starts has its folder, its environment and its permissions.
const [address = "", alias = "", fate] = process.argv.slice(2);
const folder = process.cwd();
const projectFile = join(folder, PROJECT_FILE);
const databaseDir = join(folder, "postgres");
const homeDir = process.env.HOME!;
const projectRoot = join(homeDir, alias);
let server: PostgresServer | undefined;
let run: ProjectRun;
/** What was last reported to the service. */
let toldPorts: MachinePort[] = [];
let toldSetup: MachineThread | undefined;

process.once("disconnect", end);
// Ignores these signals, which every program gets before the system shuts down: the service ends this process.
for (const signal of ["SIGHUP", "SIGTERM"]) process.on(signal, () => {});
// The disconnect may have come before its listener.
if (!process.connected) await end();
if (process.getuid?.() === 0) dropRights();
for (const path of [homeDir, process.env.TMPDIR!]) mkdirSync(path, { recursive: true });
try {
  await runProject(existsSync(projectFile) ? JSON.parse(readFileSync(projectFile, "utf8")) : await receiveProject());
} catch (error) {
  reportFailure(error);
}

async function receiveProject(): Promise<RebuiltProject> {
  const { privateKey, publicKey } = generateKeyPairSync("x25519");
  const rawKey = publicKey.export({ type: "spki", format: "der" }).subarray(-32);
  report({ kind: "key", publicKeyBase64: rawKey.toString("base64") });
  const [delivery] = await once(process, "message");
  const bundleRoot = join(folder, "bundle");
  const onArrived = () => report({ kind: "phase", phase: "extracting_and_staging" });
  await openBundle({ ...delivery, content: process.stdin, folder: bundleRoot, onArrived, privateKey });
  const startServer = async () => {
    server = await startPostgres({ host: address, place: databaseDir });
    return server;
  };
  const project = await rebuildProject({ bundleRoot, homeDir, projectRoot, startServer });
  await rm(bundleRoot, { recursive: true });
  return project;
}

/** Runs for as long as the machine does. */
async function runProject(project: RebuiltProject): Promise<never> {
  const findPorts = createPortFinder({ address, mark: markPrograms(homeDir) });
  let lastOrder = startPrograms(project, findPorts);
  process.on("message", (order: MachineOrder) => {
    lastOrder = lastOrder.then(() => (order === "stop" ? stopPrograms() : startPrograms(project, findPorts)));
    lastOrder.catch(reportFailure);
  });
  await lastOrder;
  let pauseMs = SHORTEST_PAUSE_MS;
  for (;;) {
    await sleep(pauseMs);
    pauseMs = Math.min(pauseMs * 1.5, LONGEST_PAUSE_MS);
    const ports = await findPorts();
    if (!isDeepStrictEqual(ports, toldPorts)) {
      toldPorts = ports;
      report({ kind: "ports", ports });
      pauseMs = SHORTEST_PAUSE_MS;
    }
    const thread = describeSetup(run, project);
    if (!isDeepStrictEqual(thread, toldSetup)) {
      toldSetup = thread;
      report({ kind: "setup", thread });
      pauseMs = SHORTEST_PAUSE_MS;
    }
  }
}

async function startPrograms(project: RebuiltProject, findPorts: () => Promise<MachinePort[]>): Promise<void> {
  const { conversations, databases, manifest, plan } = project;
  report({ kind: "phase", phase: "launching_setup_thread" });
  let connections: Record<string, string> | undefined;
  let databaseFailure: string | undefined;
  if (databases.length > 0) {
    try {
      server ??= await startPostgres({ host: address, place: databaseDir });
      connections = await describeConnections({ databases, homeDir, projectRoot, server });
    } catch (error) {
      // Goes on without the databases: this computer may have another version of PostgreSQL by now.
      databaseFailure = errorMessage(error);
    }
  }
  report({ kind: "phase", phase: "remote_setup_running" });
  const env = {
    ...process.env,
    ...connections,
    // No Docker listens there. With the person's own, Compose would take over their containers of the same names.
    DOCKER_HOST: `unix://${folder}/docker.sock`,
  };
  run = { ...startProject(plan.services, { cwd: projectRoot, env }), databaseFailure };
  const otherPorts = [Number(server?.env.PGPORT), ...plan.services.backgroundServices.map(({ httpPort }) => httpPort)];
  await waitForApp({ ...run, findPorts, otherPorts });
  report({ kind: "phase", phase: "finalizing_remote_setup" });
  const { branch, commit } = manifest.repoHead;
  toldPorts = await findPorts();
  if (fate === "stays") writeFileSync(projectFile, JSON.stringify(project));
  report({
    kind: "ready",
    branch: branch ?? commit?.slice(0, 8) ?? "",
    connections,
    ports: toldPorts,
    threads: [describeSetup(run, project), ...conversations.map(describeConversation)],
  });
}

async function stopPrograms(): Promise<void> {
  // Programs that the person stops mustn't count as failed.
  run = { ...run, apps: run.apps.filter(hasEnded), services: run.services.filter(hasEnded) };
  await server?.[Symbol.asyncDispose]();
  server = undefined;
  killPrograms(homeDir);
}

function reportFailure(error: unknown): void {
  report({ kind: "failed", message: errorMessage(error) });
}

function report(message: MachineReport): void {
  if (process.connected) process.send!(message);
}

/** Gives up root's permissions. `nobody` couldn't have read this code in root's home folder; by now it is loaded. */
function dropRights(): void {
  chownSync(folder, NOBODY, NOBODY);
  process.setgroups!([]);
  process.setgid!(NOBODY);
  process.setuid!(NOBODY);
}

async function removeFolder(): Promise<void> {
  for (const name of await readdir(folder)) {
    await rm(join(folder, name), { recursive: true, force: true, maxRetries: 5 });
  }
  // May fail for lack of permission. The service then removes the empty folder, or the cleanup of its parent does.
  await rmdir(folder).catch(() => {});
}

/** Runs when the service ends, also when it was killed and can't clean up itself. */
async function end(): Promise<void> {
  await server?.[Symbol.asyncDispose]();
  killPrograms(homeDir);
  if (!existsSync(projectFile)) await removeFolder();
  // Also ends programs that can't be listed: they belong to the group that this process leads.
  process.kill(-process.pid, "SIGKILL");
}
