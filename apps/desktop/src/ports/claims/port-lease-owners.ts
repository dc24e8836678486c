/** Who of this client holds a leased port, as the lease's record names it. Other programs read these texts. */
export const LOCAL_PREVIEW_LEASE_OWNER_KEY = "desktop:local-preview";
export const MCP_CALLBACK_LEASE_OWNER_KEY = "desktop:mcp-callback";
export const SELECTED_PORTS_LEASE_OWNER_KEY = "desktop:selected";
