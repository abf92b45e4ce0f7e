// Reports the app's requests to its page, and never changes what the page receives.
import type { PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";
import { messageOf } from "../dom.ts";

declare const self: ServiceWorkerGlobalScope;

/** What development servers ask for on their own account. */
const noisyPaths = [
  "/node_modules",
  "/@vite/",
  "/__vite_ping",
  "/_next/static/",
  "/_next/webpack-hmr",
  "/__nextjs_original-stack-frame",
  "/__webpack_hmr",
  ".hot-update.",
];

/** What apps send files as. */
const fileTypes = /^(multipart|image|audio|video)\/|octet-stream|document|pdf|zip/;

self.addEventListener("install", (event) => {
  console.log("[VelkrinStudio SW] Installing...");
  event.waitUntil(self.skipWaiting());
});

self.addEventListener("activate", (event) => {
  console.log("[VelkrinStudio SW] Activating...");
  event.waitUntil(self.clients.claim());
});

self.addEventListener("fetch", (event) => {
  if (!isReported(event.request)) return;
  // The browser tells a page how much of a file it has sent only where no worker answers the request.
  if (fileTypes.test(event.request.headers.get("content-type") ?? ""))
    startReport(event, { isUpload: true });
  else event.respondWith(fetchAndReport(event));
});

function isReported({ mode, destination, cache, url, referrer }: Request): boolean {
  if (URL.parse(referrer)?.pathname === ownRequest.referrer) return false;
  // Some servers give a module the wrong content type when a worker fetches it.
  if (mode === "navigate" || destination === "script" || destination === "worker") return false;
  // The browser refuses to send such a request from a worker.
  if (cache === "only-if-cached" && mode !== "same-origin") return false;
  const { protocol, pathname } = new URL(url);
  return /^https?:$/.test(protocol) && !noisyPaths.some((path) => pathname.includes(path));
}

/** Reports the request, and returns what reports its end. */
function startReport(event: FetchEvent, { isUpload = false } = {}) {
  const { method, url } = event.request;
  const pages = findPages(event.clientId);
  const describe = () => ({
    method,
    url,
    requestType: "fetch",
    timestamp: new Date().toISOString(),
  });
  const report = (message: PageMessage & { isUpload?: boolean }) =>
    // oxlint-disable-next-line unicorn/require-post-message-target-origin
    event.waitUntil(pages.then((found) => found.forEach((page) => page.postMessage(message))));

  report({ type: "network-request", ...describe(), ...(isUpload && { isUpload }) });
  return { describe, report };
}

async function fetchAndReport(event: FetchEvent): Promise<Response> {
  const startedAt = Date.now();
  const { describe, report } = startReport(event);
  try {
    const response = await fetchForPage(event);
    const { status, statusText } = response;
    const duration = Date.now() - startedAt;
    report({ type: "network-response", ...describe(), status, statusText, duration });
    return response;
  } catch (error) {
    const duration = Date.now() - startedAt;
    report({ type: "network-error", ...describe(), status: 0, error: messageOf(error), duration });
    throw error;
  }
}

/**
 * Without a worker, the requests of a page end with it. Here the next page would wait for the answer to those,
 * since the browser sends one after the other for the same address.
 */
async function fetchForPage({ request, clientId }: FetchEvent): Promise<Response> {
  const { method, destination, url, keepalive, referrer, referrerPolicy } = request;
  // With a signal of ours it lacks some headers of the browser, which other sites may insist on.
  const isOwn = destination === "" && new URL(url).origin === location.origin;
  if (method !== "GET" || !isOwn || keepalive) return fetch(request);

  const page = self.clients.get(clientId);
  const end = new AbortController();
  const endWithPage = async () => {
    if ((await page) && !(await self.clients.get(clientId))) end.abort();
  };
  const watch = setInterval(() => void endWithPage(), 500);
  const signal = AbortSignal.any([request.signal, end.signal]);
  try {
    return await fetch(request, { referrer, referrerPolicy, signal });
  } finally {
    clearInterval(watch);
  }
}

/** The page that made the request, or every page when that one is unknown, as for one of a worker. */
async function findPages(clientId: string): Promise<readonly Client[]> {
  const client = clientId ? await self.clients.get(clientId) : undefined;
  return client?.type === "window"
    ? [client]
    : self.clients.matchAll({ type: "window", includeUncontrolled: true });
}
