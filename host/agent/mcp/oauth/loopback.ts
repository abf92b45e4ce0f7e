import { randomInt } from "node:crypto";
import { once } from "node:events";
import type { RequestListener } from "node:http";
import { DEFAULT_MCP_OAUTH_CALLBACK_PORT } from "#bridge/shared/mcp-oauth.ts";
import { createUserServer } from "#host/base/user-server.ts";

/** A browser may take "localhost" for either. */
const loopbackHosts = ["127.0.0.1", "::1"];

const randomPortTries = 20;

/**
 * Listens on both loopback addresses, or on the one that the machine has. Fails if another process
 * holds either, since that process could receive the code. Returns what stops the listening.
 */
export async function listenOnLoopback(
  port: number,
  onRequest?: RequestListener,
): Promise<() => Promise<void>> {
  const servers = loopbackHosts.map((host) => createUserServer(onRequest).listen(port, host));
  const binds = await Promise.allSettled(servers.map((server) => once(server, "listening")));
  async function close(): Promise<void> {
    const closed = servers.map(
      (server) => new Promise((resolve) => server.close(resolve).closeAllConnections()),
    );
    await Promise.all(closed);
  }
  if (binds.some((bind) => bind.status === "rejected" && bind.reason.code === "EADDRINUSE")) {
    await close();
    throw new Error(
      `Could not bind OAuth callback listener on port ${port}: another local process is holding one of the loopback stacks (127.0.0.1 / ::1). Stop the conflicting process or configure a different OAuth callback port.`,
    );
  }
  if (binds.every(({ status }) => status === "rejected"))
    throw new Error(
      `Could not bind OAuth callback listener on port ${port} (tried IPv4 and IPv6 loopback).`,
    );
  return close;
}

/** The default port if it is free, else any free one. */
export async function probeCallbackPort(): Promise<number> {
  const others = Array.from({ length: randomPortTries }, () => randomInt(49_152, 65_536));
  for (const port of [DEFAULT_MCP_OAUTH_CALLBACK_PORT, ...others]) {
    const close = await listenOnLoopback(port).catch(() => null);
    if (!close) continue;
    await close();
    return port;
  }
  throw new Error(`Failed to find an available port after ${randomPortTries} attempts.`);
}
