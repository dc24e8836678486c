import { once } from "node:events";
import type {
  CodexTuiNewThreadControlErrorCode,
  CodexTuiViewOnlyReason,
} from "@orvane/forgebay-core/machine-protocols/codex-tui-codes";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import { WebSocket } from "ws";
import { type ExpectedRecord, findMismatch } from "../../find-mismatch.ts";
import type { Machine } from "../../model/model.ts";
import type { Store } from "../../model/store.ts";
import type { Frame } from "../tcp-tunnels.ts";
import type { MachineCodex, RunningCodex } from "./create-machine-codex.ts";
import { followNewThread } from "./follow-new-thread.ts";

export interface CodexTerminalsOptions {
  codex: MachineCodex;
  machine: Machine;
  socket: Pick<WebSocket, "send">;
  store: Store;
}

const THREAD = { threadId: isFilledText, sessionPath: isFilledText };
const CHANNEL = {
  ...{ channelId: isFilledText, clientThreadId: isFilledText, primaryInstanceId: isFilledText },
  ...{ expectedAppServerCodexVersion: isFilledText, rendererCodexVersion: isFilledText },
};
const REQUESTS: Record<string, ExpectedRecord> = {
  codex_tui_probe: { ...THREAD, rendererCodexVersion: isFilledText },
  codex_tui_new_thread_probe: { rendererCodexVersion: isFilledText },
  codex_tui_open: { ...THREAD, ...CHANNEL },
  codex_tui_new_thread_open: { ...CHANNEL, startupAttemptId: isFilledText, targetExecutionInstanceId: isFilledText },
};

/** The agents' terminals of one client. Each is a connection to the app server that runs on the machine. */
export function createCodexTerminals({ codex, machine, socket, store }: CodexTerminalsOptions) {
  const channels = new Map<unknown, { appServer: WebSocket; hearClient(text: string): void }>();
  let isClosed = false;

  return {
    /** Returns false for a frame that isn't for terminals. */
    receive(frame: Frame): boolean {
      const type = String(frame.type);
      if (Object.hasOwn(REQUESTS, type)) void answer(type, frame);
      else if (/^codex_tui_(new_thread_)?data$/.test(type)) passOn(frame);
      else if (/^codex_tui_(new_thread_)?close$/.test(type)) end(frame.channelId);
      else return false;
      return true;
    },
    close(): void {
      isClosed = true;
      for (const channelId of channels.keys()) end(channelId);
    },
  };

  async function answer(type: string, frame: Frame): Promise<void> {
    const reply = (outcome: object) => send({ type: `${type}_result`, requestId: frame.requestId, ...outcome });
    const refuse = (code: CodexTuiNewThreadControlErrorCode, message: string) =>
      reply({ status: "error", error: { code, message } });
    const mismatch = findMismatch(frame, { type, requestId: isFilledText, ...REQUESTS[type] });
    if (mismatch !== null) {
      refuse("invalid_request", `The message's "${mismatch}" is wrong.`);
      return;
    }
    const isNew = type.includes("new_thread");
    const isProbe = type.endsWith("probe");
    const running = await codex.run(machine).catch((error: unknown) => {
      console.error("[service] a machine's Codex doesn't start", error);
      return null;
    });
    const obstacle = isNew ? null : findObstacle(frame, running);
    if (obstacle) {
      reply({ status: "view_only", reason: obstacle });
    } else if (!running) {
      refuse(isProbe ? "probe_failed" : "open_failed", "This machine has no Codex.");
    } else {
      const { sessionPath, threadId } = frame;
      const thread = isNew ? {} : { threadId, canonicalSessionPath: sessionPath };
      const ready = { status: "ready", ...thread, appServerCodexVersion: running.version };
      if (isProbe) reply({ ...ready, compatibleRendererVersions: [running.version] });
      else if (frame.expectedAppServerCodexVersion !== running.version) refuse("app_server_version_changed", "");
      else if (frame.rendererCodexVersion !== running.version) refuse("renderer_version_incompatible", "");
      else if (channels.has(frame.channelId)) refuse("channel_exists", "");
      else if (!(await open(frame, running, isNew))) refuse("open_failed", "Its app server takes no connection.");
      else reply({ ...ready, channelId: frame.channelId, rendererCodexVersion: running.version });
    }
  }

  function findObstacle({ sessionPath, threadId }: Frame, running: RunningCodex | null): CodexTuiViewOnlyReason | null {
    if (!running) return "managed_codex_unavailable";
    const thread = store.model.threads.find((each) => each.codex?.threadId === threadId);
    if (thread?.instanceId !== machine.instanceId) return "native_thread_missing";
    return thread.codex?.sessionPath === sessionPath ? null : "native_path_mismatch";
  }

  async function open(
    { channelId, clientThreadId }: Frame,
    { token, url }: RunningCodex,
    isNew: boolean,
  ): Promise<boolean> {
    const prefix = isNew ? "codex_tui_new_thread" : "codex_tui";
    const { hearAppServer, hearClient } = followNewThread({ clientThreadId, store });
    const headers = { authorization: `Bearer ${token}` };
    // No size limit: a conversation comes in one message, with all its pictures.
    const appServer = new WebSocket(url, { headers, maxPayload: 0, perMessageDeflate: false });
    channels.set(channelId, { appServer, hearClient });
    appServer.on("error", () => {});
    appServer.on("message", (data, isBinary) => {
      const encoding = isBinary ? "base64" : "utf8";
      const text = (data as Buffer).toString(encoding);
      if (!isBinary) hearAppServer(text);
      send({ type: `${prefix}_data`, channelId, encoding, data: text });
    });
    appServer.on("close", () => {
      if (!channels.delete(channelId)) return;
      const detail = `Codex has ended on ${machine.alias}.`;
      send({ type: `${prefix}_closed`, channelId, reason: "app_server_closed", detail });
    });
    return once(appServer, "open").then(
      () => true,
      () => false,
    );
  }

  function passOn({ channelId, data, encoding }: Frame): void {
    const channel = channels.get(channelId);
    const text = String(data);
    if (encoding === "utf8") channel?.hearClient(text);
    channel?.appServer.send(encoding === "utf8" ? text : Buffer.from(text, "base64"));
  }

  /** Forgets the channel first, so that its "close" event sends no frame: the client has closed the terminal itself. */
  function end(channelId: unknown): void {
    const channel = channels.get(channelId);
    channels.delete(channelId);
    channel?.appServer.close();
  }

  function send(frame: object): void {
    if (!isClosed) socket.send(JSON.stringify(frame));
  }
}
