import { isDeepStrictEqual } from "node:util";
import { buildManagedDaemonDirectWebSocketUrl } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import type { DesktopPasskeyTarget } from "../desktop-passkey-target.ts";
import { openPasskeyChannel, type PasskeyChannel, type PasskeyChannelDeps } from "./open-passkey-channel.ts";

const REMOTE_BROWSER_WS_PATH = "/.glimmet/ws/browser";
const RECONNECT_DELAY_MS = 1_000;

export interface DesktopPasskeyBroker {
  /** Sets the machine whose sites may ask for passkeys. If its address can't be built, throws and leaves none set. */
  setTarget(target: DesktopPasskeyTarget | null): void;
  /** Applies the settings, which may have changed. */
  refresh(): void;
  /** Closes the connection for good. */
  dispose(): void;
}

/** Brings the passkey prompts of one machine's browser to this computer. */
export function createDesktopPasskeyBroker(deps: PasskeyChannelDeps): DesktopPasskeyBroker {
  let selected: { target: DesktopPasskeyTarget; url: string } | null = null;
  /** The target's daemon doesn't support passkeys. */
  let isUnsupported = false;
  let isDisposed = false;
  let channel: PasskeyChannel | null = null;
  let reconnectTimer: NodeJS.Timeout | undefined;
  let lastLine = "";

  return {
    setTarget(target) {
      if (!isDeepStrictEqual(target, selected?.target ?? null)) {
        hangUp();
        selected = null;
        selected = target && { target, url: buildAddress(target) };
        isUnsupported = false;
      }
      refresh();
    },
    refresh,
    dispose() {
      isDisposed = true;
      hangUp();
    },
  };

  function refresh(): void {
    if (isDisposed || !selected || !(deps.isEnabled() || deps.shouldPromptToEnable())) {
      hangUp();
      return;
    }
    clearTimeout(reconnectTimer);
    if (channel || isUnsupported) return;
    const opened = openPasskeyChannel({ ...deps, log }, selected, {
      onPromptFinished: refresh,
      onEnd(end) {
        // After `hangUp`, this is no longer the current channel.
        if (channel !== opened) return;
        channel = null;
        if (end === "unsupported") isUnsupported = true;
        if (end === "lost") reconnectTimer = setTimeout(refresh, RECONNECT_DELAY_MS).unref();
      },
    });
    channel = opened;
  }

  /** Omits repeated lines: a machine out of reach is tried every second, and mostly fails for the same reason. */
  function log(line: string): void {
    if (line !== lastLine) deps.log(line);
    lastLine = line;
  }

  function hangUp(): void {
    clearTimeout(reconnectTimer);
    const last = channel;
    channel = null;
    last?.close();
  }
}

function buildAddress({ provider, providerInstanceId }: DesktopPasskeyTarget): string {
  const pathname = REMOTE_BROWSER_WS_PATH;
  return buildManagedDaemonDirectWebSocketUrl({ audience: "session", provider, providerInstanceId, pathname });
}
