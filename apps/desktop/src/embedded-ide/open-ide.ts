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
  /** In the pixels of the window's page. */
  bounds: Rectangle;
  createGateway: typeof createDesktopEmbeddedIdeGateway;
  gatewayPort: number;
  /** Asked once the gateway is there. */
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
  /** The view is gone at once; resolves when the way to the machine is, too. */
  close(): Promise<void>;
}

/** Opens the way to a machine's IDE and lays its page over the window; null when nobody wants it any more. */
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
    // Each machine's IDE has a storage of its own, and finds it again.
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

/** Names a target where its own names should not stand. */
export function hashTarget({ alias, computeProvider, executionInstanceId }: DesktopEmbeddedIdeTarget): string {
  const key = [computeProvider, alias, executionInstanceId].join("\0");
  return createHash("sha256").update(key).digest("hex").slice(0, 32);
}
