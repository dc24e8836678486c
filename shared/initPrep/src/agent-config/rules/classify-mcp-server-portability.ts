import { isLoopbackHost } from "@orvane/forgebay-core/is-loopback-host";
import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import type { ClassifiedAgentConfigItem } from "../agent-config-item.ts";

const REMOTE_TRANSPORTS = ["sse", "http", "streamable-http", "streamable_http"];

/** Whether an MCP server still works when only its definition travels. */
export function classifyMcpServerPortability(
  server: Readonly<JsonRecord>,
): Pick<ClassifiedAgentConfigItem, "portability" | "defaultSelected" | "reason"> {
  if (readText(server.command)) {
    return {
      portability: "local_risk",
      defaultSelected: false,
      reason: "Command-based MCP servers may reference local binaries or paths that do not exist on the Template box.",
    };
  }
  const url = parseHttpUrl(server.url);
  if (url && isLoopbackHost(url.hostname)) {
    return {
      portability: "local_risk",
      defaultSelected: false,
      reason:
        "This MCP server depends on software running on this computer and will not be available on the Template box.",
    };
  }
  if (url || REMOTE_TRANSPORTS.includes(readTransport(server))) {
    return {
      portability: "needs_reauth",
      defaultSelected: true,
      reason: "Remote MCP server config can be copied, but OAuth or tokens must be re-authorized on the Template box.",
    };
  }
  return { portability: "portable", defaultSelected: true, reason: "Portable agent configuration." };
}

function readTransport({ type, transport }: Readonly<JsonRecord>): string {
  if (typeof type === "string") return type;
  return typeof transport === "string" ? transport : "";
}

function parseHttpUrl(value: unknown): URL | null {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url && /^https?:$/.test(url.protocol) ? url : null;
}
