import {
  auth,
  type AuthProvider,
  extractWWWAuthenticateParams,
} from "@modelcontextprotocol/client";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getGoogleDriveAccessToken } from "#host/cloud/drive/account.ts";
import type { McpServerRow } from "#host/core/database/index.ts";
import { isGoogleWorkspaceServer } from "../catalog/google-workspace-entries.ts";
import { McpOAuthClientProvider } from "./provider.ts";
import { readMcpOAuthState } from "./store.ts";

const logger = createLogger("mcp_oauth_provider");

/** Gives a connection its token, and renews one that the server refuses. */
export function createConnectionAuth(server: McpServerRow, serverUrl: URL): AuthProvider {
  if (isGoogleWorkspaceServer(server)) return createGoogleAuth(server.id);
  const provider = new McpOAuthClientProvider(server);
  let refresh: Promise<unknown> | undefined;
  return {
    token: async () => provider.tokens()?.access_token,
    async onUnauthorized({ response, fetchFn }) {
      const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(response);
      // Calls that are refused together share one refresh: a refresh token may work only once.
      refresh ??= auth(provider, { serverUrl, resourceMetadataUrl, scope, fetchFn }).finally(() => {
        refresh = undefined;
      });
      await refresh;
    },
  };
}

/** The servers share one account, but the user can disconnect each of them alone. */
function createGoogleAuth(serverId: number): AuthProvider {
  return {
    async token() {
      if (!readMcpOAuthState(serverId).tokens) return undefined;
      return getGoogleDriveAccessToken().catch((error: unknown) => {
        logger.error(`Failed to refresh Google token for MCP server ${serverId}`, error);
        return undefined;
      });
    },
    async onUnauthorized() {
      throw new VelkrinStudioError(
        "Google wants a new sign-in. Open Settings → Plugins and connect the server again.",
        ErrorKind.Auth,
      );
    },
  };
}
