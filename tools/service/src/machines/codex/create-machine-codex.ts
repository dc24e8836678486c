import { hash, randomBytes } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { endWithParent } from "@orvane/forgebay-core/end-with-parent";
import { startProgram, stopProgram } from "@orvane/forgebay-core/start-program";
import { makeRunFolder } from "../../make-run-folder.ts";
import type { Machine } from "../../model/model.ts";
import { buildMachineEnvironment } from "../build-machine-environment.ts";
import { prepareProject } from "../prepare-project.ts";
import { endAgentPrograms, signalAgentPrograms } from "./end-agent-programs.ts";

export interface RunningCodex {
  /** Address of the app server, which requires the token. */
  url: string;
  token: string;
  version: string;
}

export interface MachineCodex {
  /** Starts the machine's app server, or returns the one that runs. Null if there is no CLI. */
  run(machine: Machine): Promise<RunningCodex | null>;
  /** Stops the app servers of all other machines. Their threads stay on their disks. */
  stopAllBut(instanceIds: readonly string[]): void;
  /** Resolves to the folder that serves as the machine's disk. `close` deletes those of sample machines. */
  resolveDisk(machine: Machine): Promise<string>;
  close(): Promise<void>;
}

export interface MachineCodexOptions {
  addressOf(machine: Machine): string;
  /** The folder in which the sample machines get their disks. */
  findFolder(): string;
  /** The home folder of a machine that was made of a project; undefined for the sample machines. */
  findHome(machine: Machine): string | undefined;
  /** Resolves to the path of the real CLI's entry script. The signal cancels the installation. */
  installCodex?: (signal: AbortSignal) => Promise<string>;
  relay: { port: number; issueToken(): string };
}

/** The CODEX_HOME of each CLI that runs, or whose agents' programs still run. */
const codexHomes = new Set<string>();
// Kills what agents have started: when the service fails, its CLIs end at once, and can't do that themselves.
process.on("exit", () => {
  for (const codexHome of codexHomes) signalAgentPrograms(codexHome, "SIGKILL");
});

const END_WITH_SERVICE = `--import=${import.meta.resolve("./end-with-service.ts")}`;

/** A real Codex for each machine, with the practice model behind it. */
export function createMachineCodex(options: MachineCodexOptions): MachineCodex {
  const { addressOf, findFolder, findHome, installCodex, relay } = options;
  const servers = new Map<string, ReturnType<typeof start>>();
  /**
   * By machine: resolves once its last server and its agents' programs have ended. The next server starts only then: it
   * has the same CODEX_HOME, by which these programs are found and killed.
   */
  const ends = new Map<string, Promise<void>>();
  const closing = new AbortController();
  let disks: Promise<string> | undefined;

  return {
    async run(machine) {
      if (!installCodex) return null;
      const { instanceId } = machine;
      let server = servers.get(instanceId);
      if (!server) {
        server = start(machine, installCodex(closing.signal));
        servers.set(instanceId, server);
        const forget = () => servers.get(instanceId) === server && servers.delete(instanceId);
        server.then(({ ended, exited }) => exited.then(() => forget() && ends.set(instanceId, ended))).catch(forget);
      }
      return server;
    },
    stopAllBut(instanceIds) {
      for (const [instanceId, server] of servers) if (!instanceIds.includes(instanceId)) stop(server, instanceId);
    },
    resolveDisk,
    async close() {
      closing.abort();
      servers.forEach(stop);
      await Promise.all(ends.values());
      if (disks) await rm(await disks, { recursive: true, force: true, maxRetries: 5 });
    },
  };

  async function resolveDisk(machine: Machine): Promise<string> {
    const home = findHome(machine);
    if (home) return home;
    disks ??= makeRunFolder(findFolder(), "samples");
    return join(await disks, machine.alias);
  }

  async function start(machine: Machine, installing: Promise<string>) {
    const [entryPath] = await Promise.all([installing, ends.get(machine.instanceId)]);
    const { version } = JSON.parse(await readFile(join(entryPath, "../../package.json"), "utf8"));
    const disk = await resolveDisk(machine);
    const folder = await prepareProject(disk, machine);
    const codexHome = join(disk, ".codex");
    await mkdir(codexHome, { recursive: true });
    // Agents' commands run in a login shell, which on Debian resets PATH to the system's folders.
    const profile = '[ -z "$MACHINE_PATH" ] || PATH="$MACHINE_PATH"\n';
    await writeFile(join(disk, ".profile"), profile, { flag: "wx" }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EEXIST") throw error;
    });

    const address = `base_url = "http://127.0.0.1:${relay.port}/v1", wire_api = "responses"`;
    const provider = `{ name = "Practice", ${address}, env_http_headers = { Authorization = "PRACTICE_TOKEN" } }`;
    const settings = ["-c", 'model_provider="practice"', "-c", `model_providers.practice=${provider}`];
    const token = randomBytes(32).toString("hex");
    const admission = ["--ws-auth", "capability-token", "--ws-token-sha256", hash("sha256", token)];
    const listen = ["app-server", "--listen", "ws://127.0.0.1:0", ...admission];
    const args = [END_WITH_SERVICE, ...endWithParent(), entryPath, ...listen, ...settings];
    const env = {
      ...buildMachineEnvironment({ address: addressOf(machine), homeDir: disk }),
      ...machine.connections,
      CODEX_HOME: codexHome,
      PRACTICE_TOKEN: `Bearer ${relay.issueToken()}`,
    };
    const program = startProgram(process.execPath, args, { cwd: folder, env, ownGroup: true });
    codexHomes.add(codexHome);
    const exited = new Promise<void>((resolve) => program.once("exit", () => resolve()));
    const ended = exited.then(() => endAgentPrograms(codexHome)).then(() => void codexHomes.delete(codexHome));
    program.stdout.resume();
    let log = "";
    for await (const text of program.stderr.setEncoding("utf8").iterator({ destroyOnReturn: false })) {
      log += text;
      const [, url] = /listening on: (ws:\S+)/.exec(log) ?? [];
      if (!url) continue;
      program.stderr.resume();
      return { url, token, version: String(version), program, exited, ended };
    }
    throw new Error(`Codex can't start on ${machine.alias}: ${log}`);
  }

  /** Stops a server. When the machine wakes, it gets a new one, which starts once this one has ended. */
  function stop(server: ReturnType<typeof start>, instanceId: string): void {
    const stopped = server.then(
      ({ ended, program }) => {
        stopProgram(program);
        return ended;
      },
      () => {},
    );
    servers.delete(instanceId);
    ends.set(instanceId, stopped);
  }
}
