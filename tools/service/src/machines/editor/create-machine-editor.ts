import { hash } from "node:crypto";
import type { Dirent } from "node:fs";
import { glob, readFile, writeFile } from "node:fs/promises";
import http from "node:http";
import { join, relative } from "node:path";
import { type Duplex, duplexPair } from "node:stream";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { type WebSocket, WebSocketServer } from "ws";
import type { Machine } from "../../model/model.ts";
import { parseMessage } from "../../parse-message.ts";
import { readPageFile } from "../../web/page-files.ts";

const PAGE_FOLDER = join(import.meta.dirname, "page");

/** The web IDE of the machines: a page that opens and saves the files of a machine's project over a WebSocket. */
export function createMachineEditor({ resolveProject }: { resolveProject(machine: Machine): Promise<string> }) {
  const machines = new WeakMap<object, Machine>();
  const sockets = new WebSocketServer({ noServer: true });
  const server = http.createServer(async ({ url }, response) => {
    const { pathname } = new URL(url ?? "/", "http://localhost");
    const file = await readPageFile(pathname === "/" ? "index.html" : pathname.slice(1), PAGE_FOLDER);
    if (file) response.writeHead(200, { "content-type": file.type, "cache-control": "no-store" }).end(file.body);
    else response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
  });
  server.on("upgrade", (request, connection, head) => {
    const machine = machines.get(connection)!;
    sockets.handleUpgrade(request, connection, head, (socket) => serve(socket, machine));
  });

  return {
    connect(machine: Machine): Duplex {
      const [near, far] = duplexPair();
      machines.set(far, machine);
      server.emit("connection", far);
      return near;
    },
  };

  function serve(socket: WebSocket, machine: Machine): void {
    socket.on("message", async (data) => {
      const { id, ...request } = parseMessage(data) ?? {};
      const answer = await work(machine, request).catch((error) => ({ failure: errorMessage(error) }));
      socket.send(JSON.stringify({ id, ...answer }));
    });
  }

  /**
   * Lists the files if there is no path, saves the file if there is a text, and otherwise reads it. `version` is the
   * one that the page has. If that is still current, reading returns no text. If it isn't, saving fails.
   */
  async function work(machine: Machine, { path, text, version }: Record<string, unknown>): Promise<object> {
    const folder = await resolveProject(machine);
    if (typeof path !== "string") return { project: machine.project.name, files: await listFiles(folder) };
    const file = join(folder, path);
    if (relative(folder, file).startsWith("..")) throw new Error(`${path} is no file of the project.`);
    if (typeof text !== "string") {
      const found = await readFile(file, "utf8");
      if (versionOf(found) === version) return {};
      return { text: found.replace(/\r\n?/g, "\n"), version: versionOf(found) };
    }
    // An agent may have deleted the file.
    const found = await readFile(file, "utf8").catch(() => "");
    if (versionOf(found) !== version) {
      return { failure: "The file has changed on the machine. Save again to replace it.", version: versionOf(found) };
    }
    // The page has only Unix line ends: restore the file's Windows ones.
    const saved = /^.*\r\n/.test(found) ? text.replaceAll("\n", "\r\n") : text;
    await writeFile(file, saved);
    return { version: versionOf(saved) };
  }
}

function versionOf(text: string): string {
  return hash("sha256", text);
}

async function listFiles(folder: string): Promise<string[]> {
  const files: string[] = [];
  const exclude = ({ name }: Dirent) => name === ".git" || name === "node_modules";
  for await (const entry of glob(["**/*", "**/.*"], { cwd: folder, exclude, withFileTypes: true })) {
    if (entry.isFile()) files.push(relative(folder, join(entry.parentPath, entry.name)));
  }
  return files.sort();
}
