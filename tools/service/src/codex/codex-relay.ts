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
  /** Returns a token for the model. It's valid for as long as this relay runs. */
  issueToken(): string;
  /** Answers a request that the caller has already admitted. */
  converse(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

export interface CodexRelayOptions {
  store: Store;
  onRequest?(conversation: Conversation): void;
}

/** The model server of Codex CLIs that have no sign-in of their own. */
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
    // The CLI compresses its requests to ChatGPT.
    const isPacked = request.headers["content-encoding"] === "zstd";
    const conversation = readConversation(await json(isPacked ? request.pipe(createZstdDecompress()) : request));
    const mistake = conversation.schema && findSchemaMistake(conversation.schema);
    if (mistake) return refuse(response, 400, `Invalid schema for the answer: ${mistake}`);
    onRequest?.(conversation);
    // The CLI's sandbox, bwrap, prints this where it can't run, as in many containers.
    const failure = conversation.schema && conversation.outputs.find((output) => output.startsWith("bwrap: "));
    if (failure) {
      // People see this whole text in place of the scan's findings.
      response.writeHead(400).end(`Codex can't run commands here. ${failure.trim()}`);
      return;
    }

    response.writeHead(200, { "content-type": "text/event-stream" });
    const turn = takePracticeTurn(conversation);
    if (turn.kind === "answer") {
      sendItem(describeMessage("final_answer", fault === "nonsense" ? "All is well with this project." : turn.text));
    } else {
      if (turn.say) sendItem(describeMessage("commentary", turn.say));
      // Gives people time to read the message.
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
