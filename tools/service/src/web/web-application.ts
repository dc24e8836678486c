import type { IncomingMessage, ServerResponse } from "node:http";
import { nameUser } from "@orvane/shell/name-user";
import { createPeerServer, type PeerFault } from "../peer-server.ts";
import { readPageFile } from "./page-files.ts";

/** Pages that load but misbehave, each in one way. */
export type PageFault =
  /** The root element stays empty, though the page's own start-up code has begun. */
  | "empty-root"
  /** The start-up code never begins, though the root element says that the page reports its start. */
  | "never-starts"
  /** Needs its main thread for six seconds before it shows anything, as on a slow computer. */
  | "slow-start"
  /** Has a picture that never arrives. */
  | "lost-picture"
  /** Presents itself, then keeps its main thread busy for good. */
  | "busy"
  /** Presents itself, then removes everything from its root element. */
  | "blank-later"
  /** Never answers when the client asks it to store its work before closing. */
  | "no-flush";

export type WebFault = PeerFault | { kind: "page"; page: PageFault };

export interface WebApplication {
  readonly port: number;
  /** Replaces earlier faults. Several can be combined if they are of different kinds. */
  fail(...faults: WebFault[]): Promise<void>;
  recover(): Promise<void>;
  close(): Promise<void>;
}

export interface WebApplicationOptions {
  port?: number;
  tls?: { key: string; cert: string };
  /** Where the page finds the rest of the service. */
  peers(): { backend: string; controlPlane: string };
  onRequest?(url: string): void;
}

const APP_PATHS = /^\/(desktop|signin|open\/desktop|app|t|thread|team|account|auth\/app\/callback)(\/|$)/;

/** The web application that the desktop client shows: one workbench page behind all of its addresses. */
export async function createWebApplication({
  port,
  tls,
  peers,
  onRequest,
}: WebApplicationOptions): Promise<WebApplication> {
  let pageFault: PageFault | null = null;
  const server = await createPeerServer({
    port,
    tls,
    answer,
    onRequest: (request) => {
      if (APP_PATHS.test(pathOf(request))) onRequest?.(request.url ?? "/");
    },
    isFaulty: (request) => APP_PATHS.test(pathOf(request)),
  });

  return {
    port: server.port,
    async fail(...faults) {
      await server.recover();
      pageFault = null;
      for (const fault of faults) {
        if (fault.kind === "page") pageFault = fault.page;
        else await server.fail(fault);
      }
    },
    async recover() {
      pageFault = null;
      await server.recover();
    },
    close: server.close,
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = pathOf(request);
    if (path === "/lost.png") return;
    const file = APP_PATHS.test(path)
      ? await readWorkbench()
      : await readPageFile(path === "/" || path === "/help" ? "home.html" : path.slice(1));
    if (file) response.writeHead(200, { "content-type": file.type, "cache-control": "no-store" }).end(file.body);
    else response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
  }

  async function readWorkbench(): Promise<{ type: string; body: string }> {
    const { type, body } = (await readPageFile("index.html"))!;
    const configuration = JSON.stringify({ ...peers(), fault: pageFault, machineUser: findMachineUser() });
    const inPage = configuration.replaceAll("<", "\\u003c");
    return { type, body: body.replace('id="configuration">', (tag) => tag + inPage) };
  }
}

function findMachineUser(): string {
  return process.getuid?.() === 0 ? "nobody" : nameUser();
}

function pathOf(request: IncomingMessage): string {
  return new URL(request.url ?? "/", "http://localhost").pathname;
}
