// The servers that come and go with the user's Google account.
import { inArray } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { createLogger } from "#host/base/logging.ts";
import { getGoogleDriveOAuthConfig, type GoogleTokens } from "#host/cloud/drive/oauth.ts";
import { db, mcpServers } from "#host/core/database/index.ts";
import { columnsOfEntry } from "./catalog/catalog.ts";
import {
  googleWorkspaceEntries,
  googleWorkspaceMcpSlugs,
} from "./catalog/google-workspace-entries.ts";
import { mcpClientManager } from "./client-manager.ts";
import { encryptMcpOAuthState } from "./oauth/store.ts";
import { deleteServerRows } from "./server-rows.ts";

const logger = createLogger("google_workspace_mcp");

/** Also enables and resets the servers that the user has changed. */
export async function provisionGoogleWorkspaceMcpServers(
  tokens: Omit<GoogleTokens, "id_token">,
): Promise<void> {
  const { clientId } = getGoogleDriveOAuthConfig();
  // The servers all get the same tokens and client. `createGoogleAuth` looks at the stored tokens
  // only to see whether a server is still connected, and takes the access token from the Google
  // account.
  const signIn = {
    oauthClientId: clientId,
    oauthClientSecret: null,
    oauthState: encryptMcpOAuthState({ tokens, clientInformation: { client_id: clientId } }),
    updatedAt: new Date(),
  };
  // The catalog slug decides between insert and update, so a second sign-in overwrites the
  // existing row and adds no duplicate.
  const rows = googleWorkspaceEntries().map((entry) => {
    const values = { ...columnsOfEntry(entry), ...signIn };
    return db
      .insert(mcpServers)
      .values(values)
      .onConflictDoUpdate({ target: mcpServers.catalogSlug, set: values })
      .returning()
      .get();
  });
  await announceChange(rows);
  logger.info(`Provisioned ${rows.length} Google Workspace MCP servers`);
}

export async function removeGoogleWorkspaceMcpServers(): Promise<void> {
  // The deleted rows are returned because their ids are still needed to dispose the clients.
  const rows = deleteServerRows(inArray(mcpServers.catalogSlug, googleWorkspaceMcpSlugs));
  await announceChange(rows);
  logger.info(`Removed ${rows.length} Google Workspace MCP servers`);
}

async function announceChange(rows: { id: number }[]): Promise<void> {
  // Awaited before publishing, so that a window that fetches again on the news doesn't meet a
  // client with the former sign-in.
  await Promise.all(rows.map(({ id }) => mcpClientManager.dispose(id)));
  publishInvalidations([
    { family: "mcp-servers" },
    { family: "mcp-tools" },
    { family: "mcp-catalog" },
  ]);
}
