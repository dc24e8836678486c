import { randomUUID } from "node:crypto";
import {
  createManagedDaemonControlAuthHandshake,
  type ManagedDaemonControlAuthClientError,
} from "@orvane/forgebay-core/machine-protocols/control-auth-handshake";
import { readManagedDaemonControlAuthErrorCode } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import type {
  ManagedDaemonControlGrant,
  ManagedDaemonControlGrantRequest,
  ManagedDaemonControlGrantScope,
} from "@orvane/forgebay-core/machine-protocols/control-grant";
import { TTY_CONTROL_REQUIRED_CAPABILITIES } from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import { withSystemTrustWebSocket } from "@orvane/forgebay-core/system-trust";
import { UpgradeRequiredError } from "@orvane/forgebay-core/upgrade-required";
import { type ClientOptions, WebSocket } from "ws";
import { type DaemonFrame, parseDaemonFrame } from "../../machine-daemon/daemon-frames.ts";
import { endWhenSilent } from "../../machine-daemon/end-when-silent.ts";
import type { DesktopPasskeyTarget } from "../desktop-passkey-target.ts";
import { createPromptDesk, type PromptDeskDeps } from "./create-prompt-desk.ts";
import { readAnnouncedPrompt } from "./prompt-frames.ts";

const REMOTE_BROWSER_PASSKEY_CHANNEL = "passkey";
const SOCKET_OPTIONS = {
  handshakeTimeout: 60_000,
  // Far more than a site's options need.
  maxPayload: 1024 * 1024,
  // With compression, a few bytes could expand to that size, again and again.
  perMessageDeflate: false,
};

export interface PasskeyChannelDeps extends Omit<PromptDeskDeps, "onPromptFinished" | "send"> {
  /** Requests the grant with which the signed-in account connects to the machine. */
  issueGrant(grant: {
    grantScope: ManagedDaemonControlGrantScope;
    request: ManagedDaemonControlGrantRequest;
  }): Promise<ManagedDaemonControlGrant>;
  createSocket?(url: string, options: ClientOptions): WebSocket;
}

export interface PasskeyChannel {
  close(): void;
}

/** Only "lost" is worth another try: the others would end in the same way. */
type ChannelEnd = "lost" | "refused" | "unsupported";

interface PasskeyChannelEvents {
  onPromptFinished(): void;
  /** Called once, unless this side closes the channel. */
  onEnd(end: ChannelEnd): void;
}

const PasskeyWebSocket = withSystemTrustWebSocket(WebSocket);
const openSocket = (url: string, options: ClientOptions) => new PasskeyWebSocket(url, options);

/** One connection to a machine's browser, for the passkey prompts of its sites. */
export function openPasskeyChannel(
  deps: PasskeyChannelDeps,
  { target: { grantScope, ...machine }, url }: { target: DesktopPasskeyTarget; url: string },
  { onEnd, onPromptFinished }: PasskeyChannelEvents,
): PasskeyChannel {
  const { createSocket = openSocket, issueGrant, log } = deps;
  const handshake = createManagedDaemonControlAuthHandshake({
    audience: "session",
    capabilities: TTY_CONTROL_REQUIRED_CAPABILITIES,
    issueGrant: (request) => issueGrant({ grantScope, request }),
    requestId: randomUUID(),
    target: machine,
  });
  const socket = createSocket(url, SOCKET_OPTIONS);
  const prompts = createPromptDesk({ ...deps, onPromptFinished, send });
  let isReady = false;
  let isSupported = true;
  let isOver = false;

  // Never removed, since closing a socket that is still connecting emits an error, too.
  socket.on("error", (error) => isOver || log(`desktop_passkey_broker_socket_error error=${error}`));
  socket.on("open", () => {
    endWhenSilent(socket);
    send({ ...handshake.initMessage, browserChannel: REMOTE_BROWSER_PASSKEY_CHANNEL });
  });
  socket.on("message", (data) => {
    if (isOver) return;
    const frame = parseDaemonFrame(data);
    if (frame) receive(frame);
    else refuse(1002, "invalid passkey broker message");
  });
  socket.on("close", () => {
    if (isOver) return;
    finish();
    onEnd(isSupported ? "lost" : "unsupported");
  });
  return { close: () => hangUp(1000, "passkey broker target changed") };

  function receive(frame: DaemonFrame): void {
    switch (frame.type) {
      case "control_auth_challenge":
        handshake.issueGrantForChallenge(frame).then(send, (error: unknown) => {
          if (isOver) return;
          log(`desktop_passkey_broker_grant_failed error=${error}`);
          refuse(1008, "passkey broker authorization failed", isServiceAway(error) ? "lost" : "refused");
        });
        break;
      case "control_ready":
        begin(frame);
        break;
      case "browser_webauthn_available": {
        const promptId = readAnnouncedPrompt(frame.prompt);
        if (promptId === undefined) refuse(1002, "invalid passkey availability message");
        else prompts.announce(promptId);
        break;
      }
      case "browser_webauthn_claimed":
        if (!prompts.takeClaimed(frame)) refuse(1002, "invalid passkey claim message");
        break;
      case "browser_error":
      case "error":
        // A daemon without passkey support refuses the handshake with this code, and closes the connection itself.
        if (!isReady && readManagedDaemonControlAuthErrorCode(frame) === "invalid_auth_init") isSupported = false;
        if (frame.type === "browser_error") prompts.loseClaim(frame.requestId);
    }
  }

  function begin({ authConfirmation, browserPasskeyBroker }: DaemonFrame): void {
    try {
      handshake.confirmReady(authConfirmation);
      if (browserPasskeyBroker !== true) {
        isSupported = false;
        throw new Error("Managed daemon does not support passkey brokering.");
      }
    } catch (error) {
      log(`desktop_passkey_broker_ready_rejected error=${error}`);
      refuse(1008, "passkey broker unavailable");
      return;
    }
    isReady = true;
    prompts.open();
    send({ type: "browser_webauthn_subscribe", requestId: randomUUID() });
    log(`desktop_passkey_broker_ready instance_id=${JSON.stringify(machine.instanceId)}`);
  }

  /** Returns false if the connection is closed. */
  function send(frame: object): boolean {
    if (isOver || socket.readyState !== socket.OPEN) return false;
    socket.send(JSON.stringify(frame));
    return true;
  }

  function refuse(code: number, reason: string, end: ChannelEnd = isSupported ? "refused" : "unsupported"): void {
    if (isOver) return;
    hangUp(code, reason);
    onEnd(end);
  }

  function hangUp(code: number, reason: string): void {
    finish();
    socket.close(code, reason);
  }

  function finish(): void {
    isOver = true;
    prompts.close();
  }
}

/**
 * Whether there is no grant because the service didn't answer, not because it refused. After an outage, the service may
 * come back later than the machine, so another try can succeed.
 */
function isServiceAway(error: unknown): boolean {
  const { originalError: cause } = error as ManagedDaemonControlAuthClientError;
  return cause !== undefined && !isServiceRefusal(cause) && !(cause instanceof UpgradeRequiredError);
}
