/*
 * Connects the requests of a window about MCP servers with the functions that carry them out. The
 * handlers hold little logic: they unpack the input, call one function and shape its answer.
 * Database rows go through toMcpServerRecord before they leave, which masks their secret values.
 * The function that opens the browser is passed in and is needed for the OAuth sign-in alone.
 */
import { mcpContracts } from "#bridge/contracts/mcp.ts";
import { registerContractHandler as handle } from "#bridge/host/registrar.ts";
import { db, mcpServers } from "#host/core/database/index.ts";
import { isSecretEncryptionAvailable } from "#host/core/settings/index.ts";
import { addFromCatalog, getMcpCatalogEntries, listAddedSlugs } from "./catalog/catalog.ts";
import { listServerTools, probeConnection } from "./discovery.ts";
import { createMcpServer, deleteMcpServer, updateMcpServer } from "./edit-servers.ts";
import { classifyMcpOAuthError } from "./oauth/classify-error.ts";
import { disconnectMcpOAuth, startMcpOAuth } from "./oauth/flows.ts";
import { probeCallbackPort } from "./oauth/loopback.ts";
import { readServerSecrets, requireMcpServer, toMcpServerRecord } from "./server-rows.ts";
import { listToolConsents, setToolConsent } from "./tool-consents.ts";

export function registerMcpHandlers(openInBrowser: (url: string) => Promise<void>): void {
  handle(mcpContracts.listServers, () => db.select().from(mcpServers).all().map(toMcpServerRecord));
  handle(mcpContracts.listCatalog, async () => ({
    entries: await getMcpCatalogEntries(),
    addedSlugs: listAddedSlugs(),
  }));
  handle(mcpContracts.addFromCatalog, async (_event, { slug, expectedStdioConfig }) =>
    toMcpServerRecord(await addFromCatalog(slug, expectedStdioConfig)),
  );
  handle(mcpContracts.createServer, (_event, input) => toMcpServerRecord(createMcpServer(input)));
  handle(mcpContracts.updateServer, (_event, input) => toMcpServerRecord(updateMcpServer(input)));
  // Answers with the real values, where the server records hold masks. A record that is absent or
  // can't be read gives an empty object, but an unknown server id throws.
  handle(mcpContracts.revealValues, (_event, { serverId, field }) => {
    const read = readServerSecrets(requireMcpServer(serverId))[field];
    return (read.status === "ok" && read.value) || {};
  });
  handle(mcpContracts.deleteServer, (_event, serverId) => {
    deleteMcpServer(serverId);
    return { success: true };
  });

  handle(mcpContracts.listTools, (_event, serverId) => listServerTools(serverId));
  handle(mcpContracts.probeConnection, (_event, serverId) => probeConnection(serverId));
  handle(mcpContracts.getToolConsents, () => listToolConsents());
  handle(mcpContracts.setToolConsent, (_event, { serverId, toolName, consent }) =>
    setToolConsent(serverId, toolName, consent),
  );
  handle(mcpContracts.setAllToolConsents, (_event, { serverId, toolNames, consent }) => {
    // One transaction for the whole list: if the write for one tool throws, those before it are
    // rolled back as well.
    db.transaction(() => {
      for (const toolName of toolNames) setToolConsent(serverId, toolName, consent);
    });
    // The window gets the consents as they now stand for this server, read after the transaction
    // has ended.
    return listToolConsents(serverId);
  });

  handle(mcpContracts.startOAuth, async (_event, request) => {
    const result = await startMcpOAuth(request, openInBrowser);
    // The kind is added beside the error, so the window need not work it out from the message.
    return { ...result, errorKind: classifyMcpOAuthError(result.error) };
  });
  handle(mcpContracts.disconnectOAuth, (_event, serverId) => {
    disconnectMcpOAuth(serverId);
    return { success: true };
  });
  handle(mcpContracts.probeCallbackPort, async () => ({ port: await probeCallbackPort() }));
  handle(mcpContracts.isOauthStorageEncrypted, () => ({
    available: isSecretEncryptionAvailable(),
  }));
}
