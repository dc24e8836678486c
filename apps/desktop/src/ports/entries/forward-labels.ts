import { isPort } from "@orvane/port-forwarding/project-port-forwarding-policy";

/** The fields of a port forward that labels show; each may be missing or of another type. */
export interface ForwardLabelRecord {
  remotePort?: unknown;
  localPort?: unknown;
  protocol?: unknown;
  appProtocol?: unknown;
}

const UNKNOWN_LOCAL_ADDRESS = "localhost:?";

export function normalizeForwardProtocolLabel(value: unknown): string | null {
  return (typeof value === "string" && value.trim().toLowerCase()) || null;
}

export function normalizeForwardProtocol(value: unknown): "http" | "https" | null {
  const label = normalizeForwardProtocolLabel(value);
  return label === "http" || label === "https" ? label : null;
}

export function buildForwardLocalAddress(forward: ForwardLabelRecord): string {
  const port = Number(forward.localPort);
  return isPort(port) ? `localhost:${port}` : UNKNOWN_LOCAL_ADDRESS;
}

/** Null for a forward that a browser can't open. */
export function buildForwardLocalUrl(forward: ForwardLabelRecord): string | null {
  const protocol = readForwardProtocol(forward);
  const address = buildForwardLocalAddress(forward);
  return protocol && address !== UNKNOWN_LOCAL_ADDRESS ? `${protocol}://${address}/` : null;
}

export function formatForwardMenuLabel(forward: ForwardLabelRecord): string {
  const remotePort = Number(forward.remotePort ?? Number.NaN);
  const remoteLabel = Number.isInteger(remotePort) ? String(remotePort) : "?";
  const protocol = readForwardProtocol(forward);
  return `${remoteLabel} -> ${buildForwardLocalAddress(forward)}${protocol ? ` (${protocol})` : ""}`;
}

function readForwardProtocol({ protocol, appProtocol }: ForwardLabelRecord): "http" | "https" | null {
  return normalizeForwardProtocol(protocol ?? appProtocol);
}
