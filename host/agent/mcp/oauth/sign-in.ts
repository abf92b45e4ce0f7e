/*
 * Runs one OAuth sign-in for an MCP server, up to stored tokens. The library's auth function is
 * called once while a callback listener holds the port and, if the browser was needed, a second
 * time with the code that came back. Both calls share one provider. A lock for each port covers
 * only the first call, so the port is free again before the code is exchanged.
 */
import { randomBytes } from "node:crypto";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import type { McpServerRow } from "#host/core/database/index.ts";
import { bindMcpOAuthCallbackListener, callbackError } from "./callback-listener.ts";
import { type Interaction, McpOAuthClientProvider } from "./provider.ts";
import type { SignInTrace } from "./sign-in-trace.ts";

/**
 * Five minutes for the first call and the wait for the browser together. The later exchange is
 * outside this limit.
 */
export const signInTimeoutMs = 300_000;

/** Obtains and stores tokens: by a refresh if that works, else through the user's browser. */
export async function signInToServer(
  server: McpServerRow,
  serverUrl: string,
  interaction: Omit<Interaction, "state">,
  trace: SignInTrace,
): Promise<void> {
  const { callbackPort, signal } = interaction;
  const state = randomBytes(16).toString("base64url");
  const provider = new McpOAuthClientProvider(server, { ...interaction, state });
  const options = { serverUrl, scope: server.oauthScope || undefined };
  const { auth } = await import("@modelcontextprotocol/client");

  // An attempt that this one has superseded may still be closing its listener.
  const params = await withKeyedLock(`mcp-oauth-port:${callbackPort}`, async () => {
    // The wait for the lock may have been long, and an attempt that was aborted meanwhile must not
    // take the port.
    signal.throwIfAborted();
    if (trace.status === "superseding") trace.step("SOCKETS_CLOSED", "binding");
    const listener = await bindMcpOAuthCallbackListener(callbackPort, state, trace);
    trace.step("BINDS_SETTLED", "awaitingCallback");
    try {
      // Null means that no browser was needed, and the caller then skips the exchange.
      const returned = auth(provider, options).then((result) =>
        result === "AUTHORIZED" ? null : listener.callback,
      );
      return await withTimeLimit(
        untilAborted(returned, signal),
        signInTimeoutMs,
        `OAuth flow timed out after ${signInTimeoutMs / 1000}s. Did you close the browser tab?`,
      );
    } finally {
      // Awaited inside the lock, so that the next attempt for this port starts after the close.
      await listener.close();
    }
  });
  if (!params) {
    trace.step("AUTHORIZED_SILENTLY", "connected");
    return;
  }

  const authorizationCode = params.get("code");
  if (!authorizationCode) throw new Error(`OAuth callback error: ${callbackError(params)}`);
  const exchange = auth(provider, {
    ...options,
    authorizationCode,
    iss: params.get("iss") ?? undefined,
  });
  if ((await untilAborted(exchange, signal)) !== "AUTHORIZED")
    throw new Error("OAuth completed without authorization; please try again.");
  trace.step("EXCHANGE_OK", "connected");
}
