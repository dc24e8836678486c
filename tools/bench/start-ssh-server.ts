/*
 * Runs a private sshd on a free port and starts ssh clients against it, for forwarded ports and
 * for an echoing terminal. One generated key pair serves both as the server's host key and as the
 * user's login key. All processes go through `start`, which records them so that disposing of the
 * result can kill them and then delete the folder with the key. Ports are probed until they accept
 * a connection before anything relies on them.
 */
import { type ChildProcess, execFileSync, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import net, { type AddressInfo } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const LOCALHOST = "127.0.0.1";

/** Starts an SSH server with a key of its own. The result forwards ports and opens terminals through the server. */
export async function startSshServer(host = LOCALHOST) {
  const folder = mkdtempSync(join(tmpdir(), "ssh-"));
  const key = join(folder, "key");
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  copyFileSync(`${key}.pub`, join(folder, "allowed"));
  // sshd needs this folder for privilege separation when it runs as root.
  if (process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true });
  const port = await findFreePort(host);
  const children: ChildProcess[] = [];
  // Programs started outside this helper would outlive the disposal, because only `children` is
  // killed there.
  const start = (program: string, args: string[], stdio: SpawnOptions["stdio"] = ["ignore", "ignore", "inherit"]) => {
    const child = spawn(program, args, { stdio });
    children.push(child);
    return child;
  };
  const startClient = (args: string[], stdio?: SpawnOptions["stdio"]) => {
    // Leaves the user's own ssh settings out. The host key is new with each server, so checking it
    // would prompt or fail, and remembering it would fill the user's known hosts.
    const trust = ["-F", "/dev/null", "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null"];
    // `args` follow the destination. ssh still reads options there and takes the first other word
    // as the start of the remote command.
    const way = ["-p", String(port), "-i", key, "-o", "LogLevel=ERROR", `${userInfo().username}@${host}`];
    return start("ssh", [...trust, ...way, ...args], stdio);
  };
  const options = [
    ...[`ListenAddress=${host}`, `Port=${port}`, `HostKey=${key}`, `AuthorizedKeysFile=${join(folder, "allowed")}`],
    ...["StrictModes=no", "UsePAM=no", "PidFile=none"],
  ];
  // `-D` keeps sshd in the foreground; otherwise it would detach and killing the recorded child
  // would leave it running. It also insists on being started by an absolute path.
  start("/usr/sbin/sshd", ["-D", "-f", "/dev/null", ...options.flatMap((option) => ["-o", option])]);
  await waitUntilReached(port, host);

  return {
    /** Forwards a port of the host. Returns the local port that leads to it. */
    async forward(remotePort: number): Promise<number> {
      const localPort = await findFreePort(LOCALHOST);
      startClient(["-N", "-L", `${LOCALHOST}:${localPort}:${host}:${remotePort}`]);
      // The probe travels through the tunnel too, so the server behind `remotePort` may see one
      // connection before the caller's first.
      await waitUntilReached(localPort, LOCALHOST);
      return localPort;
    },
    /** Returns a function that types a key into a terminal on the host and waits for its echo. */
    async openTerminal(): Promise<(key: string) => Promise<unknown>> {
      // `-tt` forces a terminal although stdin is a pipe, and that terminal produces the echo.
      // `cat` keeps the session open and sees nothing until a line ends.
      const { stdin, stdout } = startClient(["-tt", "echo ready; exec cat"], ["pipe", "pipe", "inherit"]);
      // Takes the "ready" line first, or the first key would be answered by it.
      await once(stdout!, "data");
      // Any output counts as the echo, so a caller must await one key before typing the next.
      return async (key) => {
        stdin!.write(key);
        await once(stdout!, "data");
      };
    },
    [Symbol.dispose](): void {
      for (const child of children) child.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

async function findFreePort(host: string): Promise<number> {
  // Port 0 makes the system pick a free one.
  const server = net.createServer().listen(0, host);
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  // The port has to be released before it is returned, because sshd or ssh binds it next.
  await once(server, "close");
  return port;
}

async function waitUntilReached(port: number, host: string): Promise<void> {
  // 200 tries with 50 ms between them give a starting server about 10 seconds.
  for (let tries = 0; tries < 200; tries += 1) {
    const socket = net.connect(port, host);
    try {
      // `once` rejects when the socket emits an error, so a refused connection lands in the
      // `catch` and is tried again with a new socket.
      await once(socket, "connect");
      return;
    } catch {
      await sleep(50);
    } finally {
      socket.destroy();
    }
  }
  throw new Error(`Nothing answers on ${host}:${port}.`);
}
