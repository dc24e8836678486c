/*
 * Gives the MCP library an OAuth client whose whole memory is one `kept` object. The library's
 * save calls fill it and its read calls look there, while the creator of the provider can read the
 * same object. The order matters: the saved discovery state decides whether the client may use a
 * metadata URL or has to register. The redirect step opens nothing and only records the address
 * for the caller.
 */
import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from "@modelcontextprotocol/client";
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";
import type { McpOAuthProfile } from "./resolve-mcp-oauth-profile.ts";

export interface TransientMcpOAuthProvider extends OAuthClientProvider {
  /** The data that the MCP library has stored during this sign-in so far. */
  readonly kept: {
    authorizationUrl?: string;
    client?: StoredOAuthClientInformation;
    codeVerifier?: string;
    discovery?: OAuthDiscoveryState;
    tokens?: StoredOAuthTokens;
  };
}

export interface McpOAuthProviderOptions {
  profile: McpOAuthProfile;
  redirectUri: string;
  serverName: string;
  serverUrl: string;
  state: string;
}

/** Represents the agent to the MCP library, and keeps the library's data during one sign-in, only in memory. */
export function createTransientMcpOAuthProvider({
  profile,
  redirectUri,
  serverName,
  serverUrl,
  state,
}: McpOAuthProviderOptions): TransientMcpOAuthProvider {
  const kept: TransientMcpOAuthProvider["kept"] = {};
  return {
    kept,
    // The default logger would log server responses.
    sdkLogger: {},
    redirectUrl: redirectUri,
    clientMetadata: {
      redirect_uris: [redirectUri],
      token_endpoint_auth_method: "none",
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      client_name: profile.buildClientName(serverName),
    },
    // A getter, because discovery is saved after the provider is created. It gives undefined until
    // then, and also if the profile has no document that suits the server's authentication
    // methods.
    get clientMetadataUrl() {
      const authMethods = kept.discovery?.authorizationServerMetadata?.token_endpoint_auth_methods_supported;
      return kept.discovery && profile.resolveClientMetadataUrl(serverUrl, authMethods);
    },
    state: () => state,
    // Returning undefined tells the library to obtain a client itself. This throws first if the
    // server's metadata offers no way to do so.
    clientInformation() {
      const server = kept.discovery?.authorizationServerMetadata;
      const takesMetadataUrl = server?.client_id_metadata_document_supported === true && this.clientMetadataUrl;
      // For example, Codex is refused if there is no registration endpoint and the server takes
      // metadata URLs but lists only "client_secret_basic": the profile then gives no URL. Without
      // server metadata nothing is refused here.
      if (!kept.client && server && !server.registration_endpoint && !takesMetadataUrl)
        throw new McpOAuthCompanionError("client_registration_unsupported");
      return kept.client;
    },
    saveClientInformation(client) {
      kept.client = client;
    },
    tokens: () => kept.tokens,
    saveTokens(tokens) {
      kept.tokens = tokens;
    },
    codeVerifier() {
      if (kept.codeVerifier) return kept.codeVerifier;
      throw new McpOAuthCompanionError("sdk_protocol_error", "The OAuth code verifier was not available.");
    },
    saveCodeVerifier(codeVerifier) {
      kept.codeVerifier = codeVerifier;
    },
    discoveryState: () => kept.discovery,
    saveDiscoveryState(discovery) {
      kept.discovery = discovery;
    },
    redirectToAuthorization({ href, protocol }) {
      const refuse = (message: string) => new McpOAuthCompanionError("sdk_protocol_error", message);
      // One sign-in has one browser page, so a second redirect must not overwrite the address that
      // the caller may already have opened.
      if (kept.authorizationUrl) throw refuse("The OAuth SDK started a second authorization redirect.");
      if (protocol !== "https:" && protocol !== "http:")
        throw refuse("The authorization server returned an unsupported redirect URL.");
      kept.authorizationUrl = href;
    },
    // Leaves `authorizationUrl` in place even for "all", so a redirect after that still counts as
    // the second one and is refused.
    invalidateCredentials(scope) {
      if (scope === "client" || scope === "all") delete kept.client;
      if (scope === "tokens" || scope === "all") delete kept.tokens;
      if (scope === "verifier" || scope === "all") delete kept.codeVerifier;
      if (scope === "discovery" || scope === "all") delete kept.discovery;
    },
  };
}
