/*
 * Ties the MCP modules together for the host: one object registers the request handlers, starts
 * the encryption of stored secrets and names the two cleanup steps. The client manager and the
 * Google Workspace functions are returned beside these, so that callers reach them through the
 * subsystem.
 */
import { encryptStoredMcpSecrets } from "#host/core/maintenance/mcp-secrets.ts";
import { decryptSecretRecord, encryptSecretRecord } from "#host/core/secret-records.ts";
import { isSecretEncryptionAvailable } from "#host/core/settings/index.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { mcpClientManager } from "./client-manager.ts";
import {
  provisionGoogleWorkspaceMcpServers,
  removeGoogleWorkspaceMcpServers,
} from "./google-workspace.ts";
import { shutdownMcpOAuth } from "./oauth/flows.ts";
import { registerMcpHandlers } from "./requests.ts";

/** The MCP servers that the user has added as plugins, their clients and their sign-ins. */
export function createMcpSubsystem({ shell }: { shell: () => Shell }) {
  const subsystem: Subsystem = {
    // The shell is looked up when a URL is opened, not here, so it need not exist yet when the
    // handlers are registered.
    registerHandlers: () => registerMcpHandlers((url) => shell().openExternal(url)),
    start() {
      encryptStoredMcpSecrets({
        isSecretEncryptionAvailable,
        encryptSecretRecord,
        decryptSecretRecord,
      });
    },
    cleanupSteps: [
      { name: "mcp-oauth", run: shutdownMcpOAuth },
      { name: "mcp-clients", run: () => mcpClientManager.disposeAll() },
    ],
  };
  const workspaceServers = {
    provision: provisionGoogleWorkspaceMcpServers,
    remove: removeGoogleWorkspaceMcpServers,
  };
  return { ...subsystem, clients: mcpClientManager, workspaceServers };
}
