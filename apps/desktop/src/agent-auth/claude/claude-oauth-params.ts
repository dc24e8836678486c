import { ANTHROPIC } from "@orvane/forgebay-core/provider-addresses";

/** The release of Claude Code that has these parameters. */
export const CLAUDE_OAUTH_SOURCE_VERSION = "2.1.321";
export const CLAUDE_OAUTH_AUTHORIZE_URL = `${ANTHROPIC.webApplication}/cai/oauth/authorize`;
export const CLAUDE_OAUTH_TOKEN_URL = `${ANTHROPIC.platform}/v1/oauth/token`;
/** Claude Code's own client ID, which is public. */
export const CLAUDE_OAUTH_CLIENT_ID = "9d1c250a-e61b-44d9-88ed-5944d1962f5e";
export const CLAUDE_SETUP_TOKEN_SCOPE = "user:inference";
export const CLAUDE_LOGIN_SCOPES = [
  "org:create_api_key",
  "user:profile",
  "user:inference",
  "user:sessions:claude_code",
  "user:mcp_servers",
  "user:file_upload",
  "user:plugins",
];
export const CLAUDE_SETUP_TOKEN_EXPIRES_IN_SECONDS = 365 * 24 * 3600;
export const CLAUDE_OAUTH_HTTP_USER_AGENT = "axios/1.15.2";
export const CLAUDE_SETUP_CALLBACK_HOST = "localhost";
export const CLAUDE_SETUP_CALLBACK_PATH = "/callback";
