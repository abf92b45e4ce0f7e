// The thread of one app's preview proxy. It ends when the host terminates it.
import type { IncomingMessage, ServerResponse } from "node:http";
import { parentPort, workerData } from "node:worker_threads";
import { clockOf, type ProxyWorkerData } from "#bridge/shared/preview-proxy.ts";
import { createInjector } from "./inject.ts";
import { listenWithFallback } from "./listen.ts";
import { readResources } from "./resources.ts";
import { createProxyServer } from "./server.ts";
import { Upstream } from "./upstream.ts";

const data = workerData as ProxyWorkerData;
// oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread's port has none
const report = (line: string) => parentPort?.postMessage(line);
const log = (line: string) => report(`[proxy-worker] ${line}`);

const upstream = new Upstream(data);
log(`fixed upstream origin: ${upstream.origin}`);
const resources = readResources(data.pageScriptsFolder, log);
const options = {
  upstream,
  serviceWorker: resources.get("velkrin-studio-sw.js"),
  // The window's page is served under this name.
  panelOrigin: "http://morvint-studio.localhost",
  injector: createInjector(resources, data.authBootstrapToken, log),
};

/** While a page loads code, it has not followed the last edit. */
function countCodeLoads({ headers }: IncomingMessage, response: ServerResponse): void {
  const kind = String(headers["sec-fetch-dest"]);
  if (!/^(?:document|iframe|script|style)$/.test(kind)) return;
  if (kind === "document" || kind === "iframe")
    Atomics.store(data.codeLoads, 2, clockOf(Date.now()));
  for (const count of [0, 1]) Atomics.add(data.codeLoads, count, 1);
  response.on("close", () => Atomics.sub(data.codeLoads, 0, 1));
}

const createServer = () => createProxyServer(options).prependListener("request", countCodeLoads);
report(await listenWithFallback(createServer, data, log));
