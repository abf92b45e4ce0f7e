/*
 * Asks servers for their tools through the shared client manager and turns failures into a status
 * and a message that a page can show. Listing adds the user's consent for each tool and stops
 * waiting after a time limit, while probing waits for as long as the manager takes.
 */
import type { McpConnectionStatus, McpToolList } from "#bridge/contracts/mcp.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { TimeLimitError, withTimeLimit } from "#host/base/time-limit.ts";
import { mcpClientManager } from "./client-manager.ts";
import { describeMcpFailure } from "./describe-failure.ts";
import { listToolConsents } from "./tool-consents.ts";

const logger = createLogger("mcp_handlers");

const listTimeoutMs = 8000;

/** Never fails, and does not keep a page waiting for long. */
export async function listServerTools(
  serverId: number,
  timeoutMs = listTimeoutMs,
): Promise<McpToolList> {
  // Kept in a variable because the limit ends only the waiting: after a timeout the listing may
  // still succeed, and afterTimeout needs it.
  const listing = mcpClientManager.listTools(serverId);
  try {
    const timedOut = `Timed out after ${timeoutMs / 1000}s waiting for tools from server ${serverId}.`;
    const served = await withTimeLimit(listing, timeoutMs, timedOut);
    const consents = new Map(
      listToolConsents(serverId).map(({ toolName, consent }) => [toolName, consent]),
    );
    // A tool without a stored consent counts as "ask", and one without a description gets null.
    const tools = Object.entries(served).map(([name, { description = null }]) => ({
      name,
      description,
      consent: consents.get(name) ?? "ask",
    }));
    return { tools, status: "ok" };
  } catch (error) {
    logger.error(`Failed to list tools for server ${serverId}: ${describeMcpFailure(error)}`);
    if (error instanceof TimeLimitError) afterTimeout(serverId, listing);
    return { tools: [], status: statusOfFailure(error), error: describeMcpFailure(error) };
  }
}

/** An enabled server's start has a longer limit of its own, or no slow download by npx would finish. */
function afterTimeout(serverId: number, listing: Promise<unknown>): void {
  // A disabled server, or one that has connected but doesn't answer, is closed here. Only an
  // enabled one that is still starting may go on.
  if (!mcpClientManager.isConnectingEnabledServer(serverId)) {
    void mcpClientManager.dispose(serverId);
    return;
  }
  // When the late listing succeeds, the pages are told to load the tools again. The empty second
  // handler keeps a late failure from becoming an unhandled rejection.
  listing.then(
    () => publishInvalidations([{ family: "mcp-tools", serverId }]),
    () => {},
  );
}

export async function probeConnection(
  serverId: number,
): Promise<{ status: McpConnectionStatus; error: string | null }> {
  try {
    await mcpClientManager.listTools(serverId);
    return { status: "ok", error: null };
  } catch (error) {
    return { status: statusOfFailure(error), error: describeMcpFailure(error) };
  }
}

function statusOfFailure(error: unknown): McpConnectionStatus {
  // The text is searched last, for errors that carry neither the kind nor the status. The word
  // boundaries let "HTTP 401" match but not "4010".
  const isUnauthorized =
    (isVelkrinStudioError(error) && error.kind === ErrorKind.Auth) ||
    (error instanceof Error && "status" in error && error.status === 401) ||
    /unauthorized|\b401\b/i.test(String(error));
  return isUnauthorized ? "unauthorized" : "error";
}
