import type { DesktopPortHolderKind } from "../../bridge/contract/port-state.ts";
import { LOCAL_PREVIEW_LEASE_OWNER_KEY, MCP_CALLBACK_LEASE_OWNER_KEY } from "../claims/port-lease-owners.ts";
import type { PortLeaseRecord } from "../claims/port-lease-record.ts";

export interface PortHolderDescription {
  holderKind: DesktopPortHolderKind | null;
  holderLabel: string | null;
}

/** An owner key that ends in a colon is a prefix. */
const DESKTOP_OWNERS: PortOwner[] = [
  [LOCAL_PREVIEW_LEASE_OWNER_KEY, "desktop_local_preview", "a stable local URL"],
  [MCP_CALLBACK_LEASE_OWNER_KEY, "desktop_mcp_callback", "an MCP sign-in"],
];
const FAMILY_OWNERS: PortOwner[] = [
  ["connect:", "fgb_connect", "fgb connect"],
  ["ssh-proxy:", "fgb_ssh_proxy", "fgb ssh proxy"],
  ["ide:", "fgb_ide", "fgb ide"],
  ["mount", "fgb_mount", "fgb mount"],
  ["manual", "fgb_manual", "fgb ports fwd"],
];
type PortOwner = [ownerKey: string, kind: DesktopPortHolderKind, label: string];

/** Names the holder of a local port from its lease; without a lease, that is another local program. */
export function describePortHolder(record: Pick<PortLeaseRecord, "holder" | "ownerKey"> | null) {
  if (!record) return describe("external", "another local process");
  const { holder, ownerKey } = record;
  const owners = holder === "desktop" ? DESKTOP_OWNERS : [...DESKTOP_OWNERS, ...FAMILY_OWNERS];
  const owner = owners.find(([key]) => key === ownerKey || (key.endsWith(":") && ownerKey.startsWith(key)));
  return owner ? describe(owner[1], owner[2]) : describe(holder, holder);
}

function describe(holderKind: DesktopPortHolderKind, holderLabel: string) {
  return { holderKind, holderLabel };
}
