import { randomUUID } from "node:crypto";
import type { IpcMessageEvent } from "../../../../../apps/desktop/src/platform/ipc.ts";
import type {
  ContextMenuParams,
  PlatformFrame,
  PlatformWebContents,
} from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { PageChannel } from "../chromium/page-channel.ts";
import type { Payload } from "../chromium/protocol.ts";
import { buildBridgeScripts } from "./bridge-scripts.ts";
import type { IpcScope } from "./ipc-main.ts";
import type { MainMessage, PageMessage, SyncRequest } from "./isolated-world.ts";
import { decodeValue, encodeValue, nodeByteText } from "./wire-values.ts";

const WORLD = "bridge";

interface PageBridgeDeps {
  channel: PageChannel;
  sender: PlatformWebContents;
  frame(frameId: string): PlatformFrame | null;
  /** The page's own handlers first, then those for all pages. */
  scopes: readonly IpcScope[];
  /** Text of the bridge script, or null for a page without one. */
  preload: string | null;
  argv: string[];
  onOpenWindow(url: string): void;
  onContextMenu(params: ContextMenuParams): void;
}

export interface PageBridge {
  /** To the document that the page shows now. */
  send(channel: string, args: unknown[]): void;
  /**
   * Runs a function in the isolated world of the document that the page shows now; undefined without one. It is given
   * an object that lives as long as the document, and may use nothing from outside itself.
   */
  run<Args extends unknown[], Result>(
    body: (store: never, ...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result> | undefined>;
}

interface World {
  uniqueId: string;
  frameId: string;
  longArguments: Map<number, unknown>;
}

/** The main process's end of the line to a page's isolated world. */
export function createPageBridge({
  channel,
  sender,
  frame,
  scopes,
  preload,
  argv,
  onOpenWindow,
  onContextMenu,
}: PageBridgeDeps): PageBridge {
  const secret = randomUUID().replaceAll("-", "");
  const names = { hello: `h${secret}`, line: `l${secret}`, receiver: `r${secret}`, question: `q${secret}` };
  const worlds = new Map<number, World>();
  let mainWorld: World | null = null;

  channel.on("Runtime.executionContextCreated", ({ context: { id, name, uniqueId, auxData } }) => {
    if (name !== WORLD) return;
    const { frameId } = auxData as { frameId: string };
    const world = { uniqueId, frameId, longArguments: new Map() };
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
    // A document that has been replaced asks for nothing any more.
    if (name === names.line && world) receive(world, JSON.parse(payload));
  });
  channel.on("Page.javascriptDialogOpening", answerDialog);

  const scripts = buildBridgeScripts({ ...names, argv, platform: process.platform }, preload);
  channel.post("Runtime.addBinding", { name: names.line, executionContextName: WORLD });
  channel.post("Page.addScriptToEvaluateOnNewDocument", { source: scripts.page });
  channel.post("Page.addScriptToEvaluateOnNewDocument", { source: scripts.isolated, worldName: WORLD });
  if (scripts.preload) {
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
    // A text of a text: Chromium parses it faster than a nested expression.
    const expression = `${names.receiver}(JSON.parse(${JSON.stringify(JSON.stringify(message))}))`;
    channel.post("Runtime.evaluate", { expression, uniqueContextId: world.uniqueId, silent: true });
  }

  function receive(world: World, message: PageMessage): void {
    if (message.kind === "invoke") void answer(world, message);
    else if (message.kind === "arguments") world.longArguments.set(message.id, message.args);
    else if (message.kind === "open-window") onOpenWindow(message.url);
    else if (message.kind === "context-menu") onContextMenu({ ...message.params, frame: frame(world.frameId) });
    else if (message.kind === "preload-failed") console.error(`Unable to run a page's bridge script: ${message.error}`);
    else emit(message.channel, { ...identify(world), returnValue: undefined }, message.args);
  }

  function identify(world: World) {
    return { sender, senderFrame: frame(world.frameId) };
  }

  function emit(name: string, event: IpcMessageEvent, args: unknown): boolean {
    const values = decodeValue(args, nodeByteText) as unknown[];
    return scopes.map((scope) => scope.emit(name, event, ...values)).some(Boolean);
  }

  async function answer(world: World, { id, channel: name, args }: PageMessage & { kind: "invoke" }): Promise<void> {
    const handler = scopes.map((scope) => scope.handler(name)).find((found) => found !== undefined);
    try {
      if (!handler) throw new Error(`No handler registered for '${name}'`);
      const value = await handler(identify(world), ...(decodeValue(args, nodeByteText) as unknown[]));
      tell(world, { kind: "settled", id, value: encodeValue(value, nodeByteText) });
    } catch (error) {
      console.error(`Error occurred in handler for '${name}':`, error);
      tell(world, { kind: "settled", id, error: String(error) });
    }
  }

  function answerDialog({ type, message, frameId }: Payload<"Page.javascriptDialogOpening">): void {
    if (type === "beforeunload") return;
    if (type === "prompt" && message.startsWith(names.question)) {
      answerSynchronously(frameId, JSON.parse(message.slice(names.question.length)));
    } else {
      // Nobody sits in front of a headless page: a notice is read, a question refused.
      channel.post("Page.handleJavaScriptDialog", { accept: type === "alert" });
    }
  }

  function answerSynchronously(frameId: string, request: SyncRequest): void {
    const world = [...worlds.values()].findLast((candidate) => candidate.frameId === frameId);
    let answered = false;
    const reply = (value: unknown) => {
      if (answered) return;
      answered = true;
      const promptText = JSON.stringify(encodeValue(value, nodeByteText));
      channel.post("Page.handleJavaScriptDialog", { accept: true, promptText });
    };
    if (!world) {
      reply(undefined);
      return;
    }
    const args = request.argumentsId === undefined ? request.args : world.longArguments.get(request.argumentsId);
    if (request.argumentsId !== undefined) world.longArguments.delete(request.argumentsId);
    const event = Object.defineProperty(identify(world) as IpcMessageEvent, "returnValue", { set: reply });
    let heard = false;
    try {
      heard = emit(request.channel, event, args);
    } finally {
      // Without a listener, or with a failed one, nothing else would release the page.
      if (!heard) reply(undefined);
    }
  }
}
