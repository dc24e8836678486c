import { createHash, randomBytes } from "node:crypto";
import type { DesktopEmbeddedIdeTarget } from "../bridge/contract/embedded-ide.ts";
import type { Rectangle } from "../platform/events.ts";
import type { PlatformSessions } from "../platform/session.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { MachineTunnels } from "../ports/tunnel/join-machine-port.ts";
import { clampBoundsToWindow } from "./clamp-bounds-to-window.ts";
import type { createDesktopEmbeddedIdeGateway } from "./gateway/create-desktop-embedded-ide-gateway.ts";
import { type IdeView, type IdeViewOptions, openIdeView } from "./open-ide-view.ts";

export interface IdeOptions
  extends MachineTunnels,
    Pick<
      IdeViewOptions,
      "allowDevTools" | "dialog" | "onChange" | "openValidatedExternalUrl" | "WebContentsView" | "window"
    > {
  /** Where the IDE lies, in the pixels of the window's page. */
  bounds: Rectangle;
  createGateway: typeof createDesktopEmbeddedIdeGateway;
  gatewayPort: number;
  /** Called after the gateway has opened. Returns false if a later request has replaced this one. */
  isWanted(): boolean;
  log(event: string, details: object): void;
  runtimeDirectory: string | undefined;
  session: PlatformSessions;
  target: DesktopEmbeddedIdeTarget;
}

export interface Ide {
  readonly target: DesktopEmbeddedIdeTarget;
  readonly view: IdeView;
  readonly window: PlatformWindow;
  /** Closes the view at once; resolves when the gateway is closed, too. */
  close(): Promise<void>;
}

/** Opens a gateway to a machine's IDE and lays its page over the window; null if it isn't wanted any more by then. */
export async function openIde(options: IdeOptions): Promise<Ide | null> {
  const { bounds, createGateway, gatewayPort, isWanted, openProxySocket, runtimeDirectory, target, window } = options;
  const targetHash = hashTarget(target);
  const log = (event: string, details: object) => options.log(event, { targetHash, ...details });
  const capability = randomBytes(32).toString("base64url");
  const gateway = await createGateway({
    ...target,
    capability,
    localPort: gatewayPort,
    log,
    openProxySocket,
    runtimeDirectory,
  });
  try {
    if (!isWanted()) {
      await gateway.dispose();
      return null;
    }
    // Each machine's IDE has a persistent storage of its own.
    const partition = `persist:orvane-embedded-ide-${targetHash}`;
    const session = options.session.fromPartition(partition, { cache: true });
    const { origin } = gateway;
    const place = clampBoundsToWindow(bounds, window);
    const view = openIdeView({ ...options, bounds: place, capability, log, origin, partition, session });
    return {
      target,
      view,
      window,
      async close() {
        view.close();
        await gateway.dispose();
        log("view", { status: "disposed" });
      },
    };
  } catch (error) {
    await gateway.dispose();
    throw error;
  }
}

/** Identifies a target without revealing its names, for example in the log. */
export function hashTarget({ alias, computeProvider, executionInstanceId }: DesktopEmbeddedIdeTarget): string {
  const key = [computeProvider, alias, executionInstanceId].join("\0");
  return createHash("sha256").update(key).digest("hex").slice(0, 32);
}
