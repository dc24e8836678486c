/** The features of this client that hold ports, as a lease's record names them. Other programs read these names. */
export const LOCAL_PREVIEW_LEASE_OWNER_KEY = "desktop:local-preview";
export const MCP_CALLBACK_LEASE_OWNER_KEY = "desktop:mcp-callback";
export const SELECTED_PORTS_LEASE_OWNER_KEY = "desktop:selected";
