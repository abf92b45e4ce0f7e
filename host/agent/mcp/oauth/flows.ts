/*
 * Runs sign-ins that the user starts with Connect, and cancels them when something they rest on
 * changes. A request first passes the ledger, which joins repeated deliveries; the flow then
 * clears its port, records an attempt and hands over to the sign-in steps, or to the Google
 * account's own sign-in. The map of attempts is what lets a later call abort a running one.
 * Cancelling also revokes the right to store tokens, so it has to come before the change or the
 * new attempt that causes it.
 */
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { DEFAULT_MCP_OAUTH_CALLBACK_PORT } from "#bridge/shared/mcp-oauth.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { createLogger } from "#host/base/logging.ts";
import { connectGoogleDrive } from "#host/cloud/drive/sign-in.ts";
import { PendingReceiptLedger } from "#host/machines/receipt-ledger.ts";
import { isGoogleWorkspaceServer } from "../catalog/google-workspace-entries.ts";
import { mcpClientManager } from "../client-manager.ts";
import { describeMcpFailure } from "../describe-failure.ts";
import { provisionGoogleWorkspaceMcpServers } from "../google-workspace.ts";
import { requireMcpServer } from "../server-rows.ts";
import type { Interaction } from "./provider.ts";
import { SignInTrace } from "./sign-in-trace.ts";
import { signInTimeoutMs, signInToServer } from "./sign-in.ts";
import { revokeMcpOAuthWriteAuthority, writeMcpOAuthState } from "./store.ts";

const logger = createLogger("mcp_oauth_flow");

interface FlowRequest {
  serverId: number;
  rendererMessageId: string;
  callbackPort?: number;
}

interface FlowResult {
  success: boolean;
  error: string | null;
}

interface Attempt {
  port: number;
  cancellation: AbortController;
  trace: SignInTrace;
}

const failure = (error: string): FlowResult => ({ success: false, error });

/**
 * Apart from its use at shutdown, the keys are the kinds of refusal that a ledger claim can
 * return, which `startMcpOAuth` looks up directly.
 */
const refusals = {
  conflict: "OAuth retry message ID was reused for a different server.",
  "capacity-rejected":
    "Too many OAuth requests are already pending; finish or cancel one and retry.",
  disposed: "OAuth is shutting down.",
};

const ledger = new PendingReceiptLedger<FlowResult>({
  clock: defaultClock,
  maxPendingEntries: 128,
  maxSettledEntries: 128,
  settledRetentionMs: signInTimeoutMs,
  disposal: { kind: "resolve", value: () => failure(refusals.disposed) },
});

/** By server. There is at most one for each server, and one for each port. */
const attempts = new Map<number, Attempt>();

/** Resolves when the attempt has ended. A request that is delivered twice starts one attempt. */
export async function startMcpOAuth(
  request: FlowRequest,
  openInBrowser: Interaction["openInBrowser"],
): Promise<FlowResult> {
  const { serverId } = request;
  // The message ID names the request and the fingerprint its server: ID "first" sent twice for
  // server 7 shares one result, while "first" for server 8 is a conflict.
  const claim = ledger.claim({
    scope: "mcp-oauth-flow",
    messageId: request.rendererMessageId,
    fingerprint: String(serverId),
    async start() {
      try {
        await runMcpOAuthFlow(request, openInBrowser);
        return { success: true, error: null };
      } catch (error) {
        // Failures become a result here, so the caller gets the reason as text and not a rejected
        // promise.
        const reason = describeMcpFailure(error);
        logger.warn(`OAuth flow failed for server ${serverId}: ${reason}`);
        return failure(reason);
      } finally {
        // The provider of an open connection may no longer store the tokens that it refreshes.
        await mcpClientManager.dispose(serverId);
        publishInvalidations([{ family: "mcp-servers" }, { family: "mcp-tools", serverId }]);
      }
    },
  });
  return "receipt" in claim ? claim.receipt : failure(refusals[claim.kind]);
}

async function runMcpOAuthFlow(
  { serverId, callbackPort }: FlowRequest,
  openInBrowser: Interaction["openInBrowser"],
): Promise<void> {
  const server = requireMcpServer(serverId);
  if (!server.url)
    throw new Error(`MCP server "${server.name}" has no URL; OAuth requires HTTP transport.`);
  if (server.transport !== "http")
    throw new Error(`OAuth not supported for transport "${server.transport}".`);
  // Google servers leave here: they use neither the callback port nor the map of attempts, and one
  // sign-in sets up all of them.
  if (isGoogleWorkspaceServer(server)) {
    const { tokens } = await connectGoogleDrive(openInBrowser);
    await provisionGoogleWorkspaceMcpServers(tokens);
    return;
  }

  // The request's port wins over the one stored with the server, and that over the default.
  const port = callbackPort ?? server.oauthCallbackPort ?? DEFAULT_MCP_OAUTH_CALLBACK_PORT;
  const superseded = "OAuth flow superseded by a new Connect attempt.";
  // Must come before `signInToServer`: a provider notes the write generation when it is built, and
  // one built before the revocation could store nothing.
  cancelMcpOAuthForServer(serverId, superseded);
  // An aborted attempt can stay in the map until its own cleanup runs, so it is passed over. What
  // is found belongs to another server that waits on the same port.
  const holder = [...attempts.values()].find(
    (other) => other.port === port && !other.cancellation.signal.aborted,
  );
  holder?.cancellation.abort(new Error(superseded));

  // Given the displaced attempt's trace, the new one goes on from that state, as in
  // "awaitingCallback CONNECT superseding".
  const trace = new SignInTrace(holder?.trace);
  const attempt = { port, cancellation: new AbortController(), trace };
  const { signal } = attempt.cancellation;
  attempts.set(serverId, attempt);
  try {
    await signInToServer(server, server.url, { callbackPort: port, signal, openInBrowser }, trace);
  } catch (error) {
    // An attempt that was cancelled from outside is not recorded as a failure of its own.
    if (!signal.aborted) trace.fail(error);
    throw error;
  } finally {
    // Aborting after success too stops this attempt's provider from storing anything later.
    attempt.cancellation.abort();
    // A newer attempt for this server may have taken the entry already, and deleting by ID alone
    // would lose it.
    if (attempts.get(serverId) === attempt) attempts.delete(serverId);
  }
}

/** Call this before changing what a sign-in depends on: nothing that is under way stores tokens afterwards. */
export function cancelMcpOAuthForServer(serverId: number, message: string): void {
  // The revocation also matters when no attempt is running, since an open connection may be
  // refreshing its tokens.
  attempts.get(serverId)?.cancellation.abort(new Error(message));
  revokeMcpOAuthWriteAuthority(serverId);
}

export function disconnectMcpOAuth(serverId: number): void {
  requireMcpServer(serverId);
  cancelMcpOAuthForServer(serverId, "OAuth flow cancelled because the server was disconnected.");
  // Written after the revocation, so a late refresh can't fill the emptied state again. The
  // callback port is kept.
  writeMcpOAuthState(serverId, {});
  void mcpClientManager.dispose(serverId);
}

export function shutdownMcpOAuth(): void {
  // Pending requests are answered with the shutdown message before their flows are aborted.
  ledger.dispose();
  for (const serverId of attempts.keys()) cancelMcpOAuthForServer(serverId, refusals.disposed);
}
