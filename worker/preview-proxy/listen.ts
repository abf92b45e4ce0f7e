import { once } from "node:events";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import {
  proxyFailedPrefix,
  proxyStartedPrefix,
  type ProxyWorkerData,
} from "#bridge/shared/preview-proxy.ts";

/** A browser takes "localhost" for either. Whoever held the other one could fill the preview. */
const loopbackAddresses = ["127.0.0.1", "::1"];

/** Listens on the first port that is free on loopback. Returns the line that tells the host. */
export async function listenWithFallback(
  createProxyServer: () => Server,
  { port: preferredPort, fallbackPortStart, maxPortAttempts }: ProxyWorkerData,
  log: (line: string) => void,
): Promise<string> {
  for (let attempt = 1, port = preferredPort; ; attempt++) {
    try {
      return `${proxyStartedPrefix}http://localhost:${await listenOnLoopback(createProxyServer, port)}`;
    } catch (error) {
      const { code = "UNKNOWN" } = error as NodeJS.ErrnoException;
      if (code !== "EADDRINUSE" || attempt >= maxPortAttempts)
        return `${proxyFailedPrefix} code=${code} base=${preferredPort} lastTried=${port}`;
      const next = fallbackPortStart + attempt - 1;
      log(`port ${port} in use, trying ${next}`);
      port = next;
    }
  }
}

/** Returns the port. A machine may lack one of the two addresses. */
async function listenOnLoopback(createProxyServer: () => Server, wanted: number): Promise<number> {
  const servers: Server[] = [];
  let port = wanted;
  let failure: unknown;
  for (const address of loopbackAddresses) {
    const server = createProxyServer();
    try {
      await once(server.listen(port, address), "listening");
      servers.push(server);
      ({ port } = server.address() as AddressInfo);
    } catch (error) {
      failure = error;
      if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") continue;
      for (const other of servers) other.close();
      throw error;
    }
  }
  if (servers.length === 0) throw failure;
  return port;
}
