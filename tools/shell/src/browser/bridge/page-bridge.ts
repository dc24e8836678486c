import { randomUUID } from "node:crypto";
import type { PlatformFrame } from "../../../../../apps/desktop/src/platform/frames.ts";
import type {
  ContextMenuParams,
  IpcMessageEvent,
  PlatformWebContents,
} from "../../../../../apps/desktop/src/platform/web-contents.ts";
import { callClient } from "../../call-client.ts";
import type { BrowserHost } from "../browser-host.ts";
import type { PageChannel } from "../chromium/page-channel.ts";
import type { PermissionRequest } from "../page-functions/guard-permissions.ts";
import { buildBridgeScripts } from "./bridge-scripts.ts";
import type { IpcScope } from "./ipc-main.ts";
import type { MainMessage, PageMessage, Question, WorldStore } from "./isolated-world.ts";
import { decodeValue, encodeValue, nodeByteText } from "./wire-values.ts";

const WORLD = "bridge";
/** Long messages go in parts: Chromium compiles each argument as a script, which blocks the page. */
const MESSAGE_PARTS = /.{1,65536}/gs;

interface PageBridgeDeps {
  channel: PageChannel;
  sender: PlatformWebContents;
  frame(frameId: string): PlatformFrame | null;
  /** The page's own handlers first, then those for all pages. */
  scopes: readonly IpcScope[];
  /** Text of the bridge script, or null for a page without one. */
  preload: string | null;
  argv: string[];
  /** Whether a person's inspector is open on the page. */
  isWatched(): Promise<boolean>;
  clipboard: BrowserHost["clipboard"];
  onOpenWindow(url: string): void;
  onContextMenu(params: ContextMenuParams): void;
  onPermissionRequest(request: PermissionRequest, frame: PlatformFrame | null): Promise<boolean>;
}

export interface PageBridge {
  /** Sends a message to the document that the page shows now. */
  send(channel: string, args: unknown[]): void;
  /**
   * Runs a function in the isolated world of the document that the page shows now. Resolves to undefined if there is no
   * document. The function is given an object that lives as long as the document, and may use nothing from outside
   * itself.
   */
  run<Args extends unknown[], Result>(
    body: (store: WorldStore, ...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result> | undefined>;
}

interface World {
  uniqueId: string;
  frameId: string;
}

/** The main process's end of the connection to a page's isolated world. */
export function createPageBridge({
  channel,
  sender,
  frame,
  scopes,
  preload,
  argv,
  isWatched,
  clipboard,
  onOpenWindow,
  onContextMenu,
  onPermissionRequest,
}: PageBridgeDeps): PageBridge {
  const secret = randomUUID().replaceAll("-", "");
  const names = { hello: `h${secret}`, line: `l${secret}`, receiver: `r${secret}` };
  const worlds = new Map<number, World>();
  let mainWorld: World | null = null;
  let question: { world: World; message: Question } | null = null;

  channel.on("Runtime.executionContextCreated", ({ context: { id, name, uniqueId, auxData } }) => {
    if (name !== WORLD) return;
    const { frameId } = auxData as { frameId: string };
    const world = { uniqueId, frameId };
    worlds.set(id, world);
    if (frame(frameId)?.parent === null) mainWorld = world;
  });
  channel.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    if (worlds.get(executionContextId) === mainWorld) mainWorld = null;
    worlds.delete(executionContextId);
  });
  channel.on("Runtime.executionContextsCleared", () => {
    worlds.clear();
    mainWorld = null;
  });
  channel.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    const world = worlds.get(executionContextId);
    // Ignores what a replaced document still asks for.
    if (name === names.line && world) receive(world, JSON.parse(payload));
  });
  channel.on("Debugger.paused", () => void answerQuestion());

  const scripts = buildBridgeScripts({ ...names, argv, platform: process.platform }, preload);
  channel.post("Runtime.addBinding", { name: names.line, executionContextName: WORLD });
  channel.post("Page.addScriptToEvaluateOnNewDocument", { source: scripts.page });
  channel.post("Page.addScriptToEvaluateOnNewDocument", { source: scripts.isolated, worldName: WORLD });
  if (scripts.preload) {
    channel.post("Debugger.enable", { maxScriptsCacheSize: 1_000_000 });
    channel.post("Page.addScriptToEvaluateOnNewDocument", { source: scripts.preload, worldName: WORLD });
  }

  return {
    send: (name, args) => {
      if (mainWorld) tell(mainWorld, { kind: "event", channel: name, args: encodeValue(args, nodeByteText) });
    },
    run: async (body, ...args) => {
      if (!mainWorld) return undefined;
      const { result, exceptionDetails } = await channel.send("Runtime.evaluate", {
        expression: `(${body})(${names.receiver}.store, ...${JSON.stringify(args)})`,
        uniqueContextId: mainWorld.uniqueId,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
  };

  function tell(world: World, message: MainMessage): void {
    const parts = JSON.stringify(message).match(MESSAGE_PARTS)!;
    for (const [index, part] of parts.entries()) {
      // The message is an argument, not part of the function: Chromium keeps each new function's source for a while.
      channel.post("Runtime.callFunctionOn", {
        functionDeclaration: `function (part, isLast) { ${names.receiver}(part, isLast); }`,
        arguments: [{ value: part }, { value: index === parts.length - 1 }],
        uniqueContextId: world.uniqueId,
        silent: true,
      });
    }
  }

  function receive(world: World, message: PageMessage): void {
    if (message.kind === "invoke") void answer(world, message);
    else if (message.kind === "ask" || message.kind === "ask-path") question = { world, message };
    else if (message.kind === "open-window") onOpenWindow(message.url);
    else if (message.kind === "copied") clipboard.write({ text: message.text });
    else if (message.kind === "read-clipboard") giveClipboard(world, message.id).catch(() => {});
    else if (message.kind === "request-permission") {
      const settle = (value: boolean) => tell(world, { kind: "settled", id: message.id, value });
      void onPermissionRequest(message.request, frame(world.frameId)).then(settle, () => settle(false));
    } else if (message.kind === "context-menu") onContextMenu({ ...message.params, frame: frame(world.frameId) });
    else if (message.kind === "preload-failed") console.error(`Unable to run a page's bridge script: ${message.error}`);
    else emit(message.channel, { ...identify(world.frameId), returnValue: undefined }, message.args);
  }

  async function giveClipboard(world: World, id: number): Promise<void> {
    const { text, png, files = [] } = clipboard.read();
    await useStored(world, "fileField", (objectId) => channel.send("DOM.setFileInputFiles", { files, objectId }));
    tell(world, { kind: "settled", id, value: { text, png: png?.toString("base64") } });
  }

  function identify(frameId: string) {
    return { sender, senderFrame: frame(frameId) };
  }

  /** Calls the listeners. Returns false if there are none, or if one has failed and so will not answer. */
  function emit(name: string, event: IpcMessageEvent, args: unknown): boolean {
    const values = decodeValue(args, nodeByteText) as unknown[];
    try {
      return scopes.map((scope) => scope.emit(name, event, ...values)).some(Boolean);
    } catch (error) {
      // A listener's error becomes an uncaught exception here and doesn't reach the page.
      callClient(() => {
        throw error;
      });
      return false;
    }
  }

  async function answer(world: World, { id, channel: name, args }: PageMessage & { kind: "invoke" }): Promise<void> {
    const handler = scopes.map((scope) => scope.handler(name)).find((found) => found !== undefined);
    try {
      if (!handler) throw new Error(`No handler registered for '${name}'`);
      const value = await handler(identify(world.frameId), ...(decodeValue(args, nodeByteText) as unknown[]));
      tell(world, { kind: "settled", id, value: encodeValue(value, nodeByteText) });
    } catch (error) {
      // Logged as info, which `npm start` doesn't print: the page gets the error and decides what it means.
      console.info(`Error occurred in handler for '${name}':`, error);
      tell(world, { kind: "settled", id, error: String(error) });
    }
  }

  /**
   * Lets a paused page go on. If a synchronous request has paused it, answers that first. At a breakpoint, it stays
   * paused while a person's inspector is open.
   */
  async function answerQuestion(): Promise<void> {
    const asked = question;
    question = null;
    const staysAsItIs = asked ? !(await answerAndStore(asked.world, asked.message)) : await isWatched();
    if (!staysAsItIs) channel.post("Debugger.resume");
  }

  /**
   * Answers a synchronous request. Returns false if its document has been replaced. The page then stays paused, since
   * the new document may be waiting for the answer to a request of its own.
   */
  async function answerAndStore(world: World, message: Question): Promise<boolean> {
    const { uniqueId, frameId } = world;
    const answer = message.kind === "ask" ? await askListeners(frameId, message) : await findPath(world);
    const text = JSON.stringify(JSON.stringify(answer ?? null));
    const expression = `${names.receiver}.store.answer = ${answer === undefined ? undefined : `JSON.parse(${text})`}; 0`;
    // Chromium resumes the page as soon as it reads `Debugger.resume`, so the answer has to be stored before.
    const storing = channel.send("Runtime.evaluate", { expression, uniqueContextId: uniqueId, silent: true });
    return storing.then(
      () => true,
      () => false,
    );
  }

  /** Resolves to the first value that a listener sets, or to undefined if nobody listens. */
  function askListeners(frameId: string, { channel: name, args }: Question & { kind: "ask" }): Promise<unknown> {
    return new Promise((resolve) => {
      const returnValue = { set: (value: unknown) => resolve(encodeValue(value, nodeByteText)) };
      const event = Object.defineProperty(identify(frameId) as IpcMessageEvent, "returnValue", returnValue);
      if (!emit(name, event, args)) resolve(undefined);
    });
  }

  async function findPath(world: World): Promise<string | undefined> {
    const file = useStored(world, "file", (objectId) => channel.send("DOM.getFileInfo", { objectId }));
    return (await file.catch(() => undefined))?.path;
  }

  /** Passes the id of an object in the page's store to `use`, for calls of Chromium's protocol. */
  async function useStored<Result>(
    { uniqueId: uniqueContextId }: World,
    name: keyof WorldStore,
    use: (objectId: string) => Promise<Result>,
  ): Promise<Result | undefined> {
    const expression = `${names.receiver}.store.${name}`;
    const { objectId } = (await channel.send("Runtime.evaluate", { expression, uniqueContextId })).result;
    if (!objectId) return undefined;
    const result = await use(objectId);
    channel.post("Runtime.releaseObject", { objectId });
    return result;
  }
}
