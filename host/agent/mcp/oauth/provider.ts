import type {
  AddClientAuthentication,
  OAuthClientMetadata,
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from "@modelcontextprotocol/client";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { DEFAULT_MCP_OAUTH_CALLBACK_PORT, mcpOAuthRedirectUri } from "#bridge/shared/mcp-oauth.ts";
import { createLogger } from "#host/base/logging.ts";
import type { McpServerRow } from "#host/core/database/index.ts";
import { decryptSecret } from "#host/core/settings/index.ts";
import { authenticateClient } from "./client-authentication.ts";
import {
  mcpOAuthGeneration,
  type McpOAuthStoredState,
  readMcpOAuthState,
  writeMcpOAuthState,
} from "./store.ts";

const logger = createLogger("mcp_oauth_provider");

const loopbackHosts = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** Given when the user has pressed Connect. */
export interface Interaction {
  callbackPort: number;
  state: string;
  /** Aborts when the attempt has ended. */
  signal: AbortSignal;
  openInBrowser(url: string): Promise<void>;
}

/**
 * Keeps what the library's OAuth steps need and obtain. Without an interaction it uses and
 * refreshes the stored tokens, but never registers a client or opens a browser.
 */
export class McpOAuthClientProvider implements OAuthClientProvider {
  readonly #server: McpServerRow;
  readonly #interaction: Interaction | undefined;
  readonly #generation: number;
  #client: StoredOAuthClientInformation | undefined;
  #codeVerifier: string | undefined;
  #discovery: OAuthDiscoveryState | undefined;

  constructor(server: McpServerRow, interaction?: Interaction) {
    this.#server = server;
    this.#interaction = interaction;
    this.#generation = mcpOAuthGeneration(server.id);
  }

  get redirectUrl(): string {
    const port = this.#interaction?.callbackPort ?? this.#server.oauthCallbackPort;
    return mcpOAuthRedirectUri(port ?? DEFAULT_MCP_OAUTH_CALLBACK_PORT);
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      redirect_uris: [this.redirectUrl],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: this.#server.oauthClientSecret ? "client_secret_basic" : "none",
      client_name: "Velkrin Studio",
      scope: this.#server.oauthScope || undefined,
    };
  }

  state(): string {
    return this.#interaction?.state ?? "";
  }

  tokens(): StoredOAuthTokens | undefined {
    return readMcpOAuthState(this.#server.id).tokens;
  }

  saveTokens(tokens: StoredOAuthTokens): void {
    const refreshToken = tokens.refresh_token ?? this.tokens()?.refresh_token;
    // After a sign-in, the server knows the redirect URI. The user may have registered just that one.
    const callbackPort = this.#codeVerifier ? this.#interaction?.callbackPort : undefined;
    this.#store({ tokens: { ...tokens, refresh_token: refreshToken } }, callbackPort);
  }

  clientInformation(): StoredOAuthClientInformation | undefined {
    this.#client =
      readMcpOAuthState(this.#server.id).clientInformation ?? this.#preregisteredClient();
    // The library would register a client that nobody keeps, at each attempt to connect.
    if (!this.#client && !this.#interaction) throw consentRequired();
    return this.#client;
  }

  saveClientInformation(clientInformation: StoredOAuthClientInformation): void {
    this.#client = clientInformation;
    // The registration holds the redirect URI, so later attempts must use the same port.
    if (this.#interaction) this.#store({ clientInformation }, this.#interaction.callbackPort);
  }

  codeVerifier(): string {
    if (this.#codeVerifier) return this.#codeVerifier;
    throw new Error(
      `No PKCE code verifier in memory for MCP server ${this.#server.id}; the OAuth flow must be restarted.`,
    );
  }

  saveCodeVerifier(verifier: string): void {
    this.#codeVerifier = verifier;
  }

  /** By this the library makes sure that the code goes to the server that the user was sent to. */
  discoveryState(): OAuthDiscoveryState | undefined {
    return this.#discovery;
  }

  saveDiscoveryState(discovery: OAuthDiscoveryState): void {
    this.#discovery = discovery;
  }

  async redirectToAuthorization(url: URL): Promise<void> {
    if (!this.#interaction) throw consentRequired();
    if (this.#interaction.signal.aborted) {
      logger.info(
        `Skipping authorize redirect for MCP server ${this.#server.id}: flow was superseded.`,
      );
      return;
    }
    if (
      url.protocol !== "https:" &&
      !(url.protocol === "http:" && loopbackHosts.has(url.hostname))
    ) {
      throw new Error(
        `Refusing to open OAuth authorize URL with protocol "${url.protocol}" (only https, or http on localhost).`,
      );
    }
    logger.info(`Opening browser for OAuth: ${url.origin}${url.pathname}`);
    await this.#interaction.openInBrowser(url.href);
  }

  invalidateCredentials(scope: string): void {
    if (scope === "tokens") this.#store({ tokens: undefined });
    else if (this.#interaction && (scope === "all" || scope === "client"))
      this.#store({ tokens: undefined, clientInformation: undefined });
  }

  /** The library calls this without its object. */
  readonly addClientAuthentication: AddClientAuthentication = (headers, params, _url, metadata) => {
    const methods = metadata?.token_endpoint_auth_methods_supported ?? [];
    if (this.#client) authenticateClient(this.#client, methods, headers, params);
  };

  #preregisteredClient(): StoredOAuthClientInformation | undefined {
    const { oauthClientId: id, oauthClientSecret: secret } = this.#server;
    return id
      ? { client_id: id, client_secret: secret ? decryptSecret(secret) : undefined }
      : undefined;
  }

  /** Synchronous, so that nothing comes between the check, the read and the write. */
  #store(change: McpOAuthStoredState, callbackPort?: number): void {
    const { id } = this.#server;
    if (this.#interaction?.signal.aborted || this.#generation !== mcpOAuthGeneration(id)) return;
    writeMcpOAuthState(id, { ...readMcpOAuthState(id), ...change }, callbackPort);
  }
}

function consentRequired(): VelkrinStudioError {
  return new VelkrinStudioError(
    "OAuth not currently allowed (interactive consent required). Open Settings → Plugins and click Connect on the server.",
    ErrorKind.Auth,
  );
}
