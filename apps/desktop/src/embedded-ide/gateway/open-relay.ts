import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readdir } from "node:fs/promises";
import { Agent } from "node:http";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { isOwnFolder, removeOwnFolder } from "@orvane/forgebay-core/own-folder";

const MAX_CLIENT_SOCKETS = 8;
const FOLDER_PREFIX = "orvane-embedded-ide-";

export interface RelayOptions {
  maxConnections: number;
  onConnection(socket: Socket): void;
  platform?: NodeJS.Platform;
  runtimeDirectory?: string | undefined;
}

/**
 * Opens a socket, for this user alone, through which Node's HTTP client reaches whatever `onConnection` connects to.
 */
export async function openRelay({
  maxConnections,
  onConnection,
  platform = process.platform,
  runtimeDirectory = tmpdir(),
}: RelayOptions) {
  await mkdir(runtimeDirectory, { recursive: true, mode: 0o700 });
  // Uses the runtime folder only if it is this user's own: another owner could replace the socket.
  const parent = isOwnFolder(runtimeDirectory) ? runtimeDirectory : tmpdir();
  const folder = await mkdtemp(join(parent, FOLDER_PREFIX));
  const isWindows = platform === "win32";
  const socketPath = isWindows ? `\\\\.\\pipe\\${FOLDER_PREFIX}${randomUUID()}` : join(folder, "relay.sock");
  const agent = new Agent({ keepAlive: true, maxSockets: MAX_CLIENT_SOCKETS });
  const sockets = new Set<Socket>();
  let breaks = 0;
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on("error", () => socket.destroy());
    socket.once("close", () => {
      sockets.delete(socket);
      if (!socket.writableFinished && !socket.readableEnded) breaks += 1;
    });
    onConnection(socket);
  });
  server.maxConnections = maxConnections;
  try {
    server.listen(socketPath);
    await once(server, "listening");
    if (!isWindows) await chmod(socketPath, 0o600);
  } catch (error) {
    await close();
    throw error;
  }
  server.on("error", () => {});
  return {
    address: { agent, socketPath },
    /** How many connections broke off. To the HTTP client, that looks like an ordinary end. */
    countBreaks: () => breaks,
    close,
    removeOthers,
  };

  /** Removes what killed clients have left behind. */
  async function removeOthers(): Promise<void> {
    const names = await readdir(parent);
    const others = names.filter((name) => name.startsWith(FOLDER_PREFIX) && name !== basename(folder));
    await Promise.all(others.map((name) => removeOwnFolder(join(parent, name))));
  }

  async function close(): Promise<void> {
    agent.destroy();
    const closed = new Promise((resolve) => server.close(resolve));
    for (const socket of sockets) socket.destroy();
    try {
      // Synchronously, since a client that quits doesn't wait.
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Ignores a failure: the next gateway removes the folder.
    }
    await closed;
  }
}
