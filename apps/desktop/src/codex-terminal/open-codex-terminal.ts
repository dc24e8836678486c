import { randomBytes, randomUUID } from "node:crypto";
import { homedir } from "node:os";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  parseCodexTuiClosedMessage,
  parseCodexTuiNewThreadClosedMessage,
} from "@orvane/forgebay-core/machine-protocols/codex-tui-messages";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import {
  buildManagedCodexCommand,
  resolveManagedCodexNodeCommandOptions,
} from "../managed-codex/build-managed-codex-command.ts";
import { ensureManagedCodexLauncher } from "../managed-codex/ensure-managed-codex-launcher.ts";
import { resolveManagedCodexAuthHomeDir } from "../managed-codex/managed-codex-paths.ts";
import type { DesktopControlPlaneClient } from "../service-client/control-plane-client.ts";
import {
  buildCodexLocalRendererArgs,
  CODEX_LOCAL_RENDERER_AUTH_ENV_PREFIX,
} from "./build-codex-local-renderer-args.ts";
import type { CodexTerminalSession } from "./codex-terminal-session.ts";
import { type CodexLoopbackForwarder, createCodexLoopbackForwarder } from "./create-codex-loopback-forwarder.ts";
import {
  type DaemonChannelOptions,
  DesktopCodexTerminalDaemonChannel,
} from "./desktop-codex-terminal-daemon-channel.ts";
import { transformDesktopCodexLocalImages } from "./images/transform-desktop-codex-local-images.ts";
import { LOG_TAG } from "./log-tag.ts";
import { openMachineThread, probeMachineThread } from "./machine-thread.ts";
import type { OpenRequest } from "./read-open-request.ts";
import { startPtyBridge } from "./start-pty-bridge.ts";

const MAX_DIAGNOSTIC_LENGTH = 2_000;

export interface OpenTerminalDeps {
  controlPlaneClient: DesktopControlPlaneClient;
  createDaemonChannel?(options: DaemonChannelOptions): DaemonChannel;
  ensureLauncher?: typeof ensureManagedCodexLauncher;
  helperPath: string;
  homeDir: string | undefined;
  isPackaged: boolean;
  resourcesPath: string;
}

type DaemonChannel = Pick<
  DesktopCodexTerminalDaemonChannel,
  "bufferedAmount" | "close" | "connect" | "request" | "send"
>;

/**
 * Makes the CLI show a machine's thread here. Whatever a step creates ends with the session, also if the step finishes
 * only after that.
 */
export async function openCodexTerminal(
  session: CodexTerminalSession,
  request: OpenRequest,
  deps: OpenTerminalDeps & { requestId: string },
): Promise<void> {
  const { ensureLauncher = ensureManagedCodexLauncher, homeDir, isPackaged, resourcesPath } = deps;
  const { accountScope, signal } = session;
  const place = { accountScope, homeDir, isPackaged };

  let forwarder: CodexLoopbackForwarder | null = null;
  const daemon = createDaemon();
  session.atEnd(() => daemon.close());
  await session.take(daemon.connect());
  const appServerCodexVersion = await session.take(probeMachineThread(daemon, request));
  const entryPath = await session.take(
    ensureLauncher({
      ...place,
      onInstallingChange: (isInstalling) => signal.aborted || session.announce(isInstalling ? "installing" : "opening"),
      resourcesPath,
      signal,
    }),
  );
  const codexHome = await session.take(ensurePrivateFolder(resolveManagedCodexAuthHomeDir(place)));

  const token = randomBytes(32).toString("base64url");
  forwarder = await session.take(createForwarder(token));
  const channelId = `codex-tui-${randomId()}`;
  forwarder.setChannel(await session.take(openMachineThread(daemon, request, { appServerCodexVersion, channelId })));

  const tokenVariable = `${CODEX_LOCAL_RENDERER_AUTH_ENV_PREFIX}${randomId().toUpperCase()}`;
  const threadId = request.thread.mode === "resume" ? request.thread.threadId : null;
  const command = buildManagedCodexCommand({
    ...resolveManagedCodexNodeCommandOptions({ isPackaged, resourcesPath }),
    entryPath,
    args: buildCodexLocalRendererArgs({ remoteUrl: forwarder.url, threadId, tokenVariable }),
    env: {
      ...process.env,
      CODEX_HOME: codexHome,
      COLORTERM: "truecolor",
      TERM: "xterm-256color",
      [tokenVariable]: token,
    },
  });
  signal.throwIfAborted();
  const terminal = startPtyBridge(deps.helperPath, command, { ...session.size, cwd: codexHome });
  session.atEnd(terminal.stop);
  session.terminal = terminal;
  if (terminal.output) session.follow(terminal.output);
  terminal.diagnostics?.on("data", (chunk: Buffer) => {
    const text = chunk.toString().trim().slice(0, MAX_DIAGNOSTIC_LENGTH);
    console.warn(LOG_TAG, "Codex terminal renderer diagnostic", { requestId: deps.requestId, text });
  });
  const exitedEarly = terminal.exited.then(() => {
    throw new Error("Codex exited before Terminal was ready.");
  });
  await session.take(Promise.race([forwarder.rendererAccepted, exitedEarly]));
  session.setState("ready");

  void forwarder.attachmentFailure.then(({ message }) => session.end("error", message));
  terminal.exited.then(
    ({ exitCode, signal: name }) => session.end("exited", `Codex exited (${name ?? exitCode ?? "unknown"}).`),
    (error: unknown) => session.end("error", errorMessage(error)),
  );

  async function createForwarder(token: string): Promise<CodexLoopbackForwarder> {
    const made = await createCodexLoopbackForwarder({
      token,
      normalizeAttachmentError: (error) =>
        error instanceof Error ? error : new Error("Codex Terminal could not forward local input."),
      async transformRendererFrame(frame) {
        const { clientThreadId } = request;
        // Relative paths start at the home folder.
        const cwd = homeDir ?? homedir();
        return (await transformDesktopCodexLocalImages({ ...frame, channel: daemon, clientThreadId, cwd })).data;
      },
    });
    session.atEnd(made.close);
    return made;
  }

  function createDaemon(): DaemonChannel {
    const { allowWake, instanceId } = request;
    const { controlPlaneClient, createDaemonChannel = createRealChannel } = deps;
    return createDaemonChannel({
      allowWake,
      controlPlaneClient,
      instanceId,
      onClose: (error) => void session.end("disconnected", error?.message ?? "The Codex connection closed."),
      onMessage(message) {
        const closed = parseCodexTuiClosedMessage(message) ?? parseCodexTuiNewThreadClosedMessage(message);
        if (closed) void session.end("disconnected", quoteAnswer(closed.detail));
        else forwarder?.sendRemoteMessage(message);
      },
    });
  }
}

function createRealChannel(options: DaemonChannelOptions): DaemonChannel {
  return new DesktopCodexTerminalDaemonChannel(options);
}

function randomId(): string {
  return randomUUID().replaceAll("-", "");
}
