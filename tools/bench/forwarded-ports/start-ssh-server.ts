/*
 * Runs an SSH server for the bench and forwards local ports through it with the ordinary ssh
 * program. One new key pair serves both as the server's host key and as the key that users sign in
 * with. Every process started is kept in `children`, so that `close` can stop them all before it
 * removes the folder with the keys. Each start is followed by `waitUntilReached`, so callers get
 * ports that already answer.
 */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import net, { type AddressInfo } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** An SSH server of this run's own, and the way to forward ports through it as people do. */
export async function startSshServer(host: string) {
  const folder = mkdtempSync(join(tmpdir(), "ssh-"));
  const key = join(folder, "key");
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  copyFileSync(`${key}.pub`, join(folder, "allowed"));
  // Where it gives up its rights when it has any.
  if (process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true });
  const port = await findFreePort(host);
  const options = [
    ...[`ListenAddress=${host}`, `Port=${port}`, `HostKey=${key}`, `AuthorizedKeysFile=${join(folder, "allowed")}`],
    ...["StrictModes=no", "UsePAM=no", "PidFile=none"],
  ];
  // `-f /dev/null` leaves out the computer's own sshd settings, so only `options` count. `-D`
  // keeps sshd from moving to the background, where killing this child wouldn't stop it.
  const children = [start("/usr/sbin/sshd", ["-D", "-f", "/dev/null", ...options.flatMap((option) => ["-o", option])])];
  await waitUntilReached(port, host);

  return {
    /** Gives the local port that leads to one of the host's. */
    async forward(remotePort: number): Promise<number> {
      const localPort = await findFreePort("127.0.0.1");
      const way = ["-N", "-L", `127.0.0.1:${localPort}:${host}:${remotePort}`, "-p", String(port), "-i", key];
      // Each run has a new host key, so known hosts are neither looked up in the user's file nor
      // written to it.
      const trust = ["-F", "/dev/null", "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null"];
      children.push(start("ssh", [...way, ...trust, "-o", "LogLevel=ERROR", `${userInfo().username}@${host}`]));
      await waitUntilReached(localPort, "127.0.0.1");
      return localPort;
    },
    close(): void {
      for (const child of children) child.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function start(program: string, args: string[]): ChildProcess {
  // Only error output is let through, so failures of ssh and sshd show up among the bench's own
  // lines.
  return spawn(program, args, { stdio: ["ignore", "ignore", "inherit"] });
}

async function findFreePort(host: string): Promise<number> {
  // Port 0 lets the system choose a free one. The server must be fully closed before the number is
  // returned, or the program meant to listen there would find it taken.
  const server = net.createServer().listen(0, host);
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, "close");
  return port;
}

async function waitUntilReached(port: number, host: string): Promise<void> {
  // Up to 200 tries with 50 ms after each failed one, so it gives up after 10 seconds or a little
  // more.
  for (let tries = 0; tries < 200; tries += 1) {
    const socket = net.connect(port, host);
    try {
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
