/*
 * Starts a real browser and a local HTTP server for a test file, and returns the tools with which
 * tests feed pages to the browser and see what it emits. The browser's host lives in memory:
 * clipboard and passkeys are plain variables, and app events go to an array as well as an emitter.
 * Launching and listening begin at once without being awaited, so the caller gets its tools
 * synchronously. Cleanup is registered with `afterAll`, so the call belongs at the top level of a
 * test file.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";
import type { PlatformImage } from "../../../../../apps/desktop/src/platform/images.ts";
import type { PlatformWebContents } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { ClipboardContent } from "../browser-host.ts";
import type { Protocol } from "../chromium/protocol.ts";
import { createBrowser } from "../create-browser.ts";

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/** A real Chromium for one test file, a small server for its pages, and a desk with one display. */
export function startTestBrowser(options: { switches?: string[] } = {}) {
  const folder = mkdtempSync(join(tmpdir(), "shell-browser-"));
  const app = new EventEmitter();
  const appEvents: { event: string; args: unknown[] }[] = [];
  let copied: ClipboardContent = {};
  const clipboard = {
    read: () => copied,
    write: (content: ClipboardContent) => {
      copied = content;
    },
  };
  const passkeys = new Map<string, Protocol.WebAuthn.Credential>();
  const browser = createBrowser({
    emitApp: (event, ...args) => {
      // Recorded before it's emitted, so that a listener on `app` already finds the event in
      // `appEvents`.
      appEvents.push({ event, args });
      app.emit(event, ...args);
    },
    onForeignLink: () => {},
    takeKeys() {},
    createImage: (png) => ({ toPNG: () => png }) as PlatformImage,
    displayAt: () => ({
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 30, width: 1920, height: 1050 },
    }),
    clipboard,
    passkeys: {
      all: () => [...passkeys.values()],
      keep: (passkey) => void passkeys.set(passkey.credentialId, passkey),
      forget: (id) => void passkeys.delete(id),
    },
    zoomFactors: { read: () => ({}), write() {} },
    browserLost() {},
  });
  const launched = browser.launch({ profileDir: join(folder, "profile"), allowDebuggers: true, ...options });

  const routes = new Map<string, Answer | string>();
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(request.url ?? "");
    // The key is the whole request URL with its query, so "/state?a=1" doesn't match a route for
    // "/state". An unknown path gets an empty page with the path as its title.
    const route = routes.get(request.url ?? "") ?? "";
    // A function has to set its own headers and end the response, or the page never finishes
    // loading.
    if (typeof route === "function") return route(request, response);
    response.setHeader("content-type", "text/html");
    response.end(`<!doctype html><title>${request.url}</title>${route}`);
  });
  // Port 0 lets the system choose a free port, so test files that run side by side don't collide.
  const listening = new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  afterAll(async () => {
    // The browser has to be gone before the folder is deleted, since its profile lies in there.
    await launched;
    await browser.close();
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  });

  return {
    browser,
    app,
    appEvents,
    clipboard,
    /** The paths of all requests to the server. */
    requests,
    /** Serves a page body, or whatever the function answers. Returns the address. */
    serve: async (path: string, route: Answer | string = ""): Promise<string> => {
      // Serving a path again replaces its earlier route.
      routes.set(path, route);
      await listening;
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
    },
    writeFile: (name: string, text: string): string => {
      writeFileSync(join(folder, name), text);
      return join(folder, name);
    },
  };
}

/** Records the page's events in their order: each event's name, and what its picker returns for the arguments. */
export function recordEvents<Name extends string>(
  contents: PlatformWebContents,
  // biome-ignore lint/suspicious/noExplicitAny: every event has arguments of its own.
  pickers: Record<Name, (...args: any[]) => unknown>,
): string[] {
  const record: string[] = [];
  for (const [name, pick] of Object.entries<(...args: unknown[]) => unknown>(pickers)) {
    const on = contents.on as (name: string, listener: (...args: unknown[]) => void) => void;
    // A picker that returns undefined leaves just the event's name, while one that returns 3 for
    // "x" gives "x 3".
    on.call(contents, name, (...args) =>
      record.push([name, pick(...args)].filter((part) => part !== undefined).join(" ")),
    );
  }
  return record;
}
