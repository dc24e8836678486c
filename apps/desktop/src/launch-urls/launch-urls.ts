import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { createLaunchUrlDelivery, type LaunchUrlDeliveryDeps } from "./launch-url-delivery.ts";
import { createLaunchUrlRules } from "./launch-url-rules.ts";
import { resolveDesktopMcpHandoffPath } from "./mcp-handoff-path.ts";
import { createNavigationPaths } from "./navigation-paths.ts";
import type { ProtocolUrlQueue } from "./protocol-url-queue.ts";

export interface LaunchUrlsDeps extends Pick<LaunchUrlDeliveryDeps, "getReadyWindows"> {
  argv: readonly string[];
  defaultStartUrl: string;
  protocolUrls: ProtocolUrlQueue;
  runtimeProfile: DesktopRuntimeProfile;
}

export type LaunchUrls = ReturnType<typeof createLaunchUrls>;

/** Everything that opens the client at a certain page: command line, links on its own scheme, hand-off links. */
export function createLaunchUrls({
  argv,
  defaultStartUrl,
  getReadyWindows,
  protocolUrls,
  runtimeProfile,
}: LaunchUrlsDeps) {
  const rules = createLaunchUrlRules({ defaultStartUrl, runtimeProfile });
  const delivery = createLaunchUrlDelivery({ rules, getReadyWindows });

  delivery.setPending(rules.resolveDesktopLaunchStartUrl(argv));
  // The last link that can be followed wins, over earlier ones and over the command line.
  for (const url of protocolUrls.pending.splice(0)) {
    delivery.applyDesktopProtocolLaunchUrl(url, "desktop-protocol-initial");
  }
  protocolUrls.setHandler((url) => delivery.applyDesktopProtocolLaunchUrl(url, "open-url"));

  return { ...rules, ...delivery, ...createNavigationPaths({ defaultStartUrl, rules }), openDesktopMcpHandoff };

  /**
   * Opens links to MCP servers and their sign-ins in the workbench, not in the browser. Returns false for every other
   * link.
   */
  function openDesktopMcpHandoff(rawUrl: unknown): boolean {
    const { origin: appOrigin } = new URL(defaultStartUrl);
    const path = typeof rawUrl === "string" ? resolveDesktopMcpHandoffPath(rawUrl, { appOrigin }) : null;
    if (path) delivery.applyResolvedDesktopLaunchStartUrl(appOrigin + path);
    return path !== null;
  }
}
