import type { StoredOAuthClientInformation, StoredOAuthTokens } from "@modelcontextprotocol/client";
import { eq } from "drizzle-orm";
import { z } from "zod";
import { db, mcpServers } from "#host/core/database/index.ts";
import { decryptSecretJson } from "#host/core/secret-records.ts";
import { encryptSecret } from "#host/core/settings/index.ts";

export interface McpOAuthStoredState {
  tokens?: StoredOAuthTokens;
  clientInformation?: StoredOAuthClientInformation;
}

/** The library has checked the members before they were stored. */
const stateSchema = z.custom<McpOAuthStoredState>((value) => typeof value === "object");

export function isMcpOAuthConnected(stored: string | null): boolean {
  return Boolean(decryptSecretJson(stored, stateSchema)?.tokens?.access_token);
}

export function readMcpOAuthState(serverId: number): McpOAuthStoredState {
  const row = db.select().from(mcpServers).where(eq(mcpServers.id, serverId)).get();
  return decryptSecretJson(row?.oauthState ?? null, stateSchema) ?? {};
}

export function encryptMcpOAuthState(state: McpOAuthStoredState): string | null {
  return state.tokens || state.clientInformation ? encryptSecret(JSON.stringify(state)) : null;
}

export function writeMcpOAuthState(
  serverId: number,
  state: McpOAuthStoredState,
  oauthCallbackPort?: number,
): void {
  db.update(mcpServers)
    .set({ oauthState: encryptMcpOAuthState(state), oauthCallbackPort })
    .where(eq(mcpServers.id, serverId))
    .run();
}

const generations = new Map<number, number>();

/** Only a provider that was made in the current generation may write a server's state. */
export function mcpOAuthGeneration(serverId: number): number {
  return generations.get(serverId) ?? 0;
}

/** No request that is under way now can store its tokens afterwards. */
export function revokeMcpOAuthWriteAuthority(serverId: number): void {
  generations.set(serverId, mcpOAuthGeneration(serverId) + 1);
}
