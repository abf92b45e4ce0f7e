import { eq } from "drizzle-orm";
import type { McpToolConsent, McpToolConsentRecord } from "#bridge/contracts/mcp.ts";
import { db, mcpToolConsents } from "#host/core/database/index.ts";

/** The consents for one server's tools, or for all. A tool without a record is asked for. */
export function listToolConsents(serverId?: number): McpToolConsentRecord[] {
  const ofServer = serverId === undefined ? undefined : eq(mcpToolConsents.serverId, serverId);
  return db.select().from(mcpToolConsents).where(ofServer).all();
}

export function setToolConsent(
  serverId: number,
  toolName: string,
  consent: McpToolConsent,
): McpToolConsentRecord {
  return db
    .insert(mcpToolConsents)
    .values({ serverId, toolName, consent })
    .onConflictDoUpdate({
      target: [mcpToolConsents.serverId, mcpToolConsents.toolName],
      set: { consent, updatedAt: new Date() },
    })
    .returning()
    .get();
}
