import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { json } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { createZstdDecompress } from "node:zlib";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerFault, type PeerServer } from "../peer-server.ts";
import { findSchemaMistake } from "./find-schema-mistake.ts";
import { takePracticeTurn } from "./practice-model.ts";
import { type Conversation, readConversation } from "./read-conversation.ts";

export type CodexFault =
  | PeerFault
  /** The model answers with something else than was asked for. */
  | { kind: "nonsense" }
  /** Ends each answer before it is complete. */
  | { kind: "ends-early" };

export interface CodexRelay extends Omit<PeerServer, "fail"> {
  fail(fault: CodexFault): Promise<void>;
  /** Lets its bearer use the model for as long as this relay runs. */
  issueToken(): string;
  /** Lets a request use the model that someone else has let in. */
  converse(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export interface CodexRelayOptions {
  store: Store;
  onRequest?(conversation: Conversation): void;
}

/** What the Codex CLI takes for its model's server when it has no sign-in of its own. */
export async function createCodexRelay({ store, onRequest }: CodexRelayOptions): Promise<CodexRelay> {
  const tokens = new Set<string>();
  let fault: "nonsense" | "ends-early" | null = null;
  const server = await createPeerServer({ answer });

  const relay: CodexRelay = {
    ...server,
    async fail(next) {
      await relay.recover();
      if (next.kind === "nonsense" || next.kind === "ends-early") fault = next.kind;
      else await server.fail(next);
    },
    async recover() {
      fault = null;
      await server.recover();
    },
    converse,
    issueToken() {
      const token = `relay_${randomBytes(16).toString("hex")}`;
      tokens.add(token);
      return token;
    },
  };
  return relay;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== "POST" || request.url !== "/v1/responses") {
      return refuse(response, 404, "There is nothing here.");
    }
    const token = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? "")?.[1];
    if (!token || !tokens.has(token)) return refuse(response, 401, "This needs a relay token that is still valid.");
    await converse(request, response);
  }

  async function converse(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // As the CLI sends it to ChatGPT.
    const isPacked = request.headers["content-encoding"] === "zstd";
    const conversation = readConversation(await json(isPacked ? request.pipe(createZstdDecompress()) : request));
    const mistake = conversation.schema && findSchemaMistake(conversation.schema);
    if (mistake) return refuse(response, 400, `Invalid schema for the answer: ${mistake}`);
    onRequest?.(conversation);
    // The CLI's sandbox says so itself, where a container or the like forbids it.
    const failure = conversation.schema && conversation.outputs.find((output) => output.startsWith("bwrap: "));
    if (failure) {
      // People read all of it in place of the scan's findings.
      response.writeHead(400).end(`Codex can't run commands here. ${failure.trim()}`);
      return;
    }

    response.writeHead(200, { "content-type": "text/event-stream" });
    const turn = takePracticeTurn(conversation);
    if (turn.kind === "answer") {
      sendItem(describeMessage("final_answer", fault === "nonsense" ? "All is well with this project." : turn.text));
    } else {
      if (turn.say) sendItem(describeMessage("commentary", turn.say));
      // People read it meanwhile.
      await sleep(store.model.codexStepMs);
      sendItem({ type: "function_call", call_id: `call_${randomBytes(6).toString("hex")}`, ...turn.call });
    }
    if (fault !== "ends-early") {
      send({ type: "response.completed", response: { id: `resp_${randomBytes(6).toString("hex")}` } });
    }
    response.end();

    function sendItem(item: object): void {
      send({ type: "response.output_item.done", item });
    }

    function send(event: object): void {
      response.write(`data: ${JSON.stringify(event)}\n\n`);
    }
  }
}

function refuse(response: ServerResponse, status: number, message: string): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify({ error: { message } }));
}

function describeMessage(phase: "commentary" | "final_answer", text: string): object {
  return { type: "message", role: "assistant", phase, content: [{ type: "output_text", text }] };
}
