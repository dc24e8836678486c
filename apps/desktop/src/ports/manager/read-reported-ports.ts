import { isReservedSystemPort } from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import { MAX_PORT } from "../../foundation/listen-on-loopback-port.ts";
import { normalizeForwardProtocolLabel } from "../entries/forward-labels.ts";
import type { ReportedPort } from "../entries/port-entry.ts";

/** Each port takes a local port and regular work. Thousands would keep the client busy with nothing else. */
const MOST_PORTS = 256;

/** The machine's ports as the service lists them, by number. If a port is listed twice, the last entry counts. */
export function readReportedPorts(list: readonly unknown[]): Map<number, ReportedPort> {
  const ports = new Map<number, ReportedPort>();
  for (const value of list) {
    const record = asRecord(value);
    const port = Number(record?.port);
    if (!record || !Number.isInteger(port) || port < 1 || port > MAX_PORT) continue;
    if (ports.size === MOST_PORTS && !ports.has(port)) continue;
    const { appProtocol, internal, pid, processCmdline, processName } = record;
    ports.set(port, {
      appProtocol: normalizeForwardProtocolLabel(appProtocol),
      pid: Number.isInteger(pid) && Number(pid) > 0 ? Number(pid) : null,
      processName: readText(processName) || null,
      processCmdline: readText(processCmdline) || null,
      internal: internal === true || isReservedSystemPort({ port }),
    });
  }
  return ports;
}
