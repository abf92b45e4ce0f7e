import { once } from "node:events";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import {
  proxyFailedPrefix,
  proxyStartedPrefix,
  type ProxyWorkerData,
} from "#bridge/shared/preview-proxy.ts";

/** Listens on the first free port, on loopback only. Returns the line that tells the host. */
export async function listenWithFallback(
  server: Server,
  { port: preferredPort, fallbackPortStart, maxPortAttempts }: ProxyWorkerData,
  log: (line: string) => void,
): Promise<string> {
  for (let attempt = 1, port = preferredPort; ; attempt++) {
    try {
      await once(server.listen(port, "localhost"), "listening");
      return `${proxyStartedPrefix}http://localhost:${(server.address() as AddressInfo).port}`;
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
