// Registers the service worker that observes the app's requests, and relays its reports.
import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";

const scriptPath = "/velkrinStudio-sw.js";

/**
 * An origin has one worker. If each load of an app with its own brought back ours, the two would replace
 * each other for ever: such apps load their page anew whenever that happens.
 */
async function register(workers: ServiceWorkerContainer): Promise<void> {
  const { controller } = workers;
  if (controller && (await isInUse(controller))) {
    console.log("[VelkrinStudio] Service Worker controller already active:", controller.scriptURL);
    return;
  }
  const registration = await workers.register(scriptPath, { scope: "/" });
  console.log("[VelkrinStudio] Service Worker registered:", registration.scope);
}

/** The app may have given up its worker since. Then its server has nothing there, or the app's page. */
async function isInUse({ scriptURL }: ServiceWorker): Promise<boolean> {
  // The browser itself looks for a newer one with each load.
  if (new URL(scriptURL).pathname === scriptPath) return true;
  const { ok, headers } = await fetch(scriptURL, { cache: "no-cache", ...ownRequest });
  return ok && /javascript/.test(headers.get("content-type") ?? "");
}

function relay(data: unknown): void {
  try {
    window.parent.postMessage(data, "*");
  } catch (error) {
    console.error("[VelkrinStudio] Failed to forward message to parent:", error);
  }
}

/** Of these the worker sees no end: it leaves them to the browser. */
const uploads: { url: string }[] = [];

function reportUpload({ name, responseStatus: status, duration }: PerformanceResourceTiming): void {
  const place = uploads.findIndex(({ url }) => url === name);
  if (place < 0) return;
  const end = status
    ? { type: "network-response", statusText: "" }
    : { type: "network-error", error: "Failed to fetch" };
  const timestamp = new Date().toISOString();
  relay({
    ...uploads.splice(place, 1)[0],
    ...end,
    status,
    duration: Math.round(duration),
    timestamp,
  });
}

if ("serviceWorker" in navigator) {
  const workers = navigator.serviceWorker;
  register(workers).catch((error: unknown) =>
    console.error("[VelkrinStudio] Service Worker registration failed:", error),
  );
  workers.addEventListener("message", ({ data }) => {
    if (data?.isUpload) uploads.push(data);
    relay(data);
  });
  new PerformanceObserver((list) => {
    const ends = list.getEntries() as PerformanceResourceTiming[];
    // One that fails at once may end before the worker's report of it is here.
    setTimeout(() => ends.forEach(reportUpload), 500);
  }).observe({ type: "resource" });
} else {
  console.warn("[VelkrinStudio] Service Workers are not supported in this browser");
}
