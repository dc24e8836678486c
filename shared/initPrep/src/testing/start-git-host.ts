import { execFileSync, spawn } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { delimiter, join } from "node:path";
import { onTestFinished } from "vitest";

export interface GitHost {
  /** The SSH address of a repository on this computer. */
  resolveUrl(repoRoot: string): string;
  /** Lets in clients that have the private key. */
  authorize(publicKey: string): void;
  /** Leaves new connections without an answer. Resolves at the first one, with a function that closes it. */
  fallSilent(): Promise<() => void>;
  /** Has an `ssh` that keeps its known hosts for this test alone. */
  PATH: string;
}

/** A real SSH server for one test, which serves this computer's repositories. */
export async function startGitHost(): Promise<GitHost> {
  const folder = mkdtempSync(join(tmpdir(), "git-host-"));
  const sockets = new Set<Socket>();
  let onSilentGuest: ((hangUp: () => void) => void) | null = null;
  const config = join(folder, "sshd_config");
  const authorizedKeys = join(folder, "authorized_keys");
  writeFileSync(authorizedKeys, "");
  writeFileSync(
    config,
    [`HostKey ${folder}/host_key`, `AuthorizedKeysFile ${authorizedKeys}`, "StrictModes no", "UsePAM no"].join("\n"),
  );
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", join(folder, "host_key")]);
  // sshd needs this folder when root runs it.
  if (process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true, mode: 0o755 });
  const bin = join(folder, "bin");
  mkdirSync(bin);
  // ssh doesn't use HOME to find its known hosts.
  const ssh = `#!/bin/sh\nPATH='${process.env.PATH}' exec ssh -o UserKnownHostsFile=${folder}/known_hosts "$@"\n`;
  writeFileSync(join(bin, "ssh"), ssh);
  chmodSync(join(bin, "ssh"), 0o755);

  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on("error", () => {}).on("close", () => sockets.delete(socket));
    if (onSilentGuest) return onSilentGuest(() => socket.destroy());
    const sshd = spawn("/usr/sbin/sshd", ["-i", "-f", config], { stdio: ["pipe", "pipe", "ignore"] });
    sshd.stdin.on("error", () => {});
    socket.on("close", () => sshd.kill()).pipe(sshd.stdin);
    sshd.stdout.pipe(socket);
  });
  server.listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const { port } = server.address() as AddressInfo;
  return {
    resolveUrl: (repoRoot) => `ssh://${userInfo().username}@127.0.0.1:${port}${repoRoot}`,
    authorize: (publicKey) => writeFileSync(authorizedKeys, `${readFileSync(authorizedKeys, "utf8")}${publicKey}\n`),
    fallSilent: () => {
      const guest = Promise.withResolvers<() => void>();
      onSilentGuest = guest.resolve;
      return guest.promise;
    },
    PATH: `${bin}${delimiter}${process.env.PATH}`,
  };
}
