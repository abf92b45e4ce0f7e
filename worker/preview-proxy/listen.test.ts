/*
 * Checks on real sockets that listenWithFallback waits for a port held only by an outgoing
 * connection, and does not move to another.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { expect, test } from "vitest";
import { proxyWaitingLine } from "#bridge/shared/preview-proxy.ts";
import { listenWithFallback } from "./listen.ts";

test("an app keeps its port, and what its page has stored, when a connection has the port", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const connection = connect((other.address() as AddressInfo).port, "127.0.0.1");
  await once(connection, "connect");
  const port = connection.localPort!;
  const servers: ReturnType<typeof createServer>[] = [];
  const createProxyServer = () => {
    if (servers.length === 1) connection.resetAndDestroy();
    servers.push(createServer());
    return servers.at(-1)!;
  };
  const lines: string[] = [];
  // With a single attempt allowed, the busy port would be reported as failed without any wait.
  const ports = { port, fallbackPortStart: 0, maxPortAttempts: 2 };
  const line = await listenWithFallback(createProxyServer, ports, (text) => lines.push(text));
  expect(line).toBe(`proxy-server-start url=http://localhost:${port}`);
  expect(lines).toEqual([proxyWaitingLine]);
  for (const server of [other, ...servers]) server.close();
});
