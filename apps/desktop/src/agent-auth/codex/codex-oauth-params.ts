import { OPENAI } from "@orvane/forgebay-core/provider-addresses";

export const CODEX_OAUTH_AUTHORIZE_URL = `${OPENAI.issuer}/oauth/authorize`;
export const CODEX_OAUTH_TOKEN_URL = `${OPENAI.issuer}/oauth/token`;
/** The Codex CLI's own client ID, which is public. */
export const MANAGED_CODEX_OAUTH_CLIENT_ID = "app_EMoamEEZ73f0CkXaXp7hrann";
/** The only ports to which OpenAI sends browsers back. */
export const CODEX_BROWSER_CALLBACK_PORTS = [1455, 1457];
export const CODEX_BROWSER_CALLBACK_PATH = "/auth/callback";
export const CODEX_BROWSER_SCOPE = "openid profile email offline_access api.connectors.read api.connectors.invoke";
export const CODEX_BROWSER_AUTHORIZE_EXTRA_PARAMS = {
  id_token_add_organizations: "true",
  codex_cli_simplified_flow: "true",
  originator: "codex_cli_rs",
};
/** OpenAI may append one of these to the state that it returns. */
export const CODEX_BROWSER_STATE_SUFFIXES = [".onboarding_entrypoint=life_sciences"];
