import { once } from "node:events";
import type { Server } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import {
  proxyFailedPrefix,
  proxyStartedPrefix,
  proxyWaitingLine,
  type ProxyWorkerData,
} from "#bridge/shared/preview-proxy.ts";

/** A browser takes "localhost" for either. Whoever held the other one could fill the preview. */
const loopbackAddresses = ["127.0.0.1", "::1"];

/** Linux keeps the port of an outgoing connection for a minute after its end. */
const longestHoldMs = 65_000;

type PortChoice = Pick<ProxyWorkerData, "port" | "fallbackPortStart" | "maxPortAttempts">;

/** Listens on the first port that is free on loopback. Returns the line that tells the host. */
export async function listenWithFallback(
  createProxyServer: () => Server,
  { port: preferredPort, fallbackPortStart, maxPortAttempts }: PortChoice,
  log: (line: string) => void,
): Promise<string> {
  const end = Date.now() + longestHoldMs;
  let isWaiting = false;
  for (let attempt = 1, port = preferredPort; ;) {
    try {
      return `${proxyStartedPrefix}http://localhost:${await listenOnLoopback(createProxyServer, port)}`;
    } catch (error) {
      const { code = "UNKNOWN" } = error as NodeJS.ErrnoException;
      if (code !== "EADDRINUSE" || attempt >= maxPortAttempts)
        return `${proxyFailedPrefix} code=${code} base=${preferredPort} lastTried=${port}`;
      // On another port, the page would find nothing of what it has stored in the browser.
      if (attempt === 1 && Date.now() < end && !(await isServed(port))) {
        if (!isWaiting) log(proxyWaitingLine);
        isWaiting = true;
        await wait(200);
        continue;
      }
      const next = fallbackPortStart + attempt - 1;
      log(`port ${port} in use, trying ${next}`);
      port = next;
      attempt++;
    }
  }
}

/** Whether a server has the port, and not only the outgoing connection of some program. */
async function isServed(port: number): Promise<boolean> {
  const answers = loopbackAddresses.map(async (host) => {
    const socket = connect({ host, port });
    try {
      await once(socket, "connect");
      return true;
    } catch {
      return false;
    } finally {
      socket.destroy();
    }
  });
  return (await Promise.all(answers)).includes(true);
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
