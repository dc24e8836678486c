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
  /** Of its app server, which lets in who has the token. */
  url: string;
  token: string;
  version: string;
}

export interface MachineCodex {
  /** Runs the machine's app server, once for everyone who asks. Null where there is no CLI for it. */
  run(machine: Machine): Promise<RunningCodex | null>;
  /** For those that fall asleep. Their threads stay on their disks. */
  stopAllBut(instanceIds: readonly string[]): void;
  /** Gives the folder that stands for the machine's disk until `close`. */
  resolveDisk(machine: Machine): Promise<string>;
  close(): Promise<void>;
}

export interface MachineCodexOptions {
  addressOf(machine: Machine): string;
  /** Where the samples' disks lie. */
  findFolder(): string;
  /** The home folder of a machine that has taken a project over. The others get a disk with a sample. */
  findHome(machine: Machine): string | undefined;
  /** Gives the entry script of the real CLI, unless the signal ends that first. */
  installCodex?: (signal: AbortSignal) => Promise<string>;
  relay: { port: number; issueToken(): string };
}

/** Of the CLIs that run, until all that agents have started there has ended. */
const codexHomes = new Set<string>();
// A service that fails takes its CLIs along at once, and they can't end the rest any more.
process.on("exit", () => {
  for (const codexHome of codexHomes) signalAgentPrograms(codexHome, "SIGKILL");
});

const END_WITH_SERVICE = `--import=${import.meta.resolve("./end-with-service.ts")}`;

/** A real Codex for each machine, with the practice model behind it. */
export function createMachineCodex(options: MachineCodexOptions): MachineCodex {
  const { addressOf, findFolder, findHome, installCodex, relay } = options;
  const servers = new Map<string, ReturnType<typeof start>>();
  /** By machine, of its last server and all that agents have started there. The next one would end with them. */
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
    // Agents' commands run in a login shell, and Debian's looks for programs in the system's folders alone.
    await writeFile(join(disk, ".profile"), '[ -z "$MACHINE_PATH" ] || PATH="$MACHINE_PATH"\n', { flag: "wx" }).catch(
      () => {},
    );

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

  /** Whoever wakes the machine gets another one, which starts after this one's end. */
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
