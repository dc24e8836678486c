import {
  type CodexTuiFailure,
  type CodexTuiReady,
  type CodexTuiViewOnly,
  parseCodexTuiNewThreadOpenResult,
  parseCodexTuiNewThreadProbeResult,
  parseCodexTuiOpenResult,
  parseCodexTuiProbeResult,
} from "@orvane/forgebay-core/machine-protocols/codex-tui-messages";
import { MANAGED_CODEX_VERSION } from "../managed-codex/managed-codex-paths.ts";
import type { CodexTuiRendererChannel } from "./create-codex-loopback-forwarder.ts";
import type { DesktopCodexTerminalDaemonChannel } from "./desktop-codex-terminal-daemon-channel.ts";
import type { OpenRequest } from "./read-open-request.ts";

export type MachineDaemon = Pick<DesktopCodexTerminalDaemonChannel, "bufferedAmount" | "request" | "send">;

type Refusal = CodexTuiViewOnly | CodexTuiFailure<string>;

const FAMILIES = {
  resume: {
    probe: "codex_tui_probe",
    readProbeResult: parseCodexTuiProbeResult,
    open: "codex_tui_open",
    readOpenResult: parseCodexTuiOpenResult,
    data: "codex_tui_data",
    close: "codex_tui_close",
  },
  new_thread: {
    probe: "codex_tui_new_thread_probe",
    readProbeResult: parseCodexTuiNewThreadProbeResult,
    open: "codex_tui_new_thread_open",
    readOpenResult: parseCodexTuiNewThreadOpenResult,
    data: "codex_tui_new_thread_data",
    close: "codex_tui_new_thread_close",
  },
} as const;

/** Makes sure that the CLI here can show the thread, and returns the version of the machine's own CLI. */
export async function probeMachineThread(daemon: MachineDaemon, { thread }: OpenRequest): Promise<string> {
  const { probe, readProbeResult } = FAMILIES[thread.mode];
  const subject = thread.mode === "resume" ? { threadId: thread.threadId, sessionPath: thread.sessionPath } : {};
  const answer = await daemon.request(
    { type: probe, ...subject, rendererCodexVersion: MANAGED_CODEX_VERSION },
    `${probe}_result`,
  );
  const result = readProbeResult(answer);
  if (!result) throw new Error("The Codex thread probe returned invalid data.");
  const { appServerCodexVersion, compatibleRendererVersions } = requireReady(result);
  if (!compatibleRendererVersions.includes(MANAGED_CODEX_VERSION)) {
    throw new Error("The desktop Codex version is not compatible with this thread.");
  }
  return appServerCodexVersion;
}

/** Attaches a channel to the thread. The returned object sends the CLI's frames through it. */
export async function openMachineThread(
  daemon: MachineDaemon,
  { clientThreadId, instanceId, primaryInstanceId, thread }: OpenRequest,
  { appServerCodexVersion, channelId }: { appServerCodexVersion: string; channelId: string },
): Promise<CodexTuiRendererChannel> {
  const { close, data, open, readOpenResult } = FAMILIES[thread.mode];
  const { mode, ...subject } = thread;
  const answer = await daemon.request(
    {
      type: open,
      channelId,
      clientThreadId,
      ...subject,
      primaryInstanceId,
      ...(mode === "new_thread" && { targetExecutionInstanceId: instanceId }),
      expectedAppServerCodexVersion: appServerCodexVersion,
      rendererCodexVersion: MANAGED_CODEX_VERSION,
    },
    `${open}_result`,
  );
  const result = readOpenResult(answer);
  if (!result) throw new Error("The Codex open request returned invalid data.");
  requireReady(result);

  return {
    channelId,
    get bufferedAmount() {
      return daemon.bufferedAmount;
    },
    send(frame) {
      const isText = typeof frame === "string";
      const encoding = isText ? "utf8" : "base64";
      daemon.send({ type: data, channelId, encoding, data: isText ? frame : frame.toString("base64") });
    },
    close() {
      try {
        daemon.send({ type: close, channelId });
      } catch {
        // Ignores a failure: without a connection, the machine closes the channel itself.
      }
    },
  };
}

function requireReady<Result extends CodexTuiReady | Refusal>(result: Result): Extract<Result, CodexTuiReady> {
  if (result.status !== "ready") throw new Error(describeOpenResultError(result));
  return result as Extract<Result, CodexTuiReady>;
}

function describeOpenResultError(refusal: Refusal): string {
  return refusal.status === "view_only"
    ? `This Codex thread can only be viewed in the GUI (${refusal.reason.replaceAll("_", " ")}).`
    : `Codex Terminal could not open (${refusal.error.code.replaceAll("_", " ")}).`;
}
