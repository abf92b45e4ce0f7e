/*
 * Runs a worker thread that forwards an app's preview to the address of its server, and announces
 * where that preview can be opened. Starting and closing go through one lock per app, so a
 * replaced worker has been terminated before its successor is started. The worker reports back
 * through printed lines: a started line fills in `proxy.url`, a failed one `proxy.failure`, and
 * code that waits for the preview polls these two. Besides `run.proxy`, the map `shownServers` is
 * kept in step, from the server's origin to the preview's.
 */
import { randomUUID } from "node:crypto";
import { Worker } from "node:worker_threads";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  noCodeLoads,
  proxyFailedPrefix,
  proxyStartedPrefix,
  proxyWaitingLine,
  type ProxyWorkerData,
} from "#bridge/shared/preview-proxy.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { notePreviewOrigins, shownServers } from "#host/core/preview-origins.ts";
import { pageScriptsFolder, workerFile } from "#host/core/worker-files.ts";
import { vitePort } from "./dev-command.ts";
import { getAppPort, getProxyFallbackPortStart, getProxyPort, proxyPortAttempts } from "./ports.ts";
import { isCurrentRun, type PreviewProxy, type RunningApp } from "./running-apps.ts";

const log = createLogger("start_proxy_server");

/** Whether the preview lacks its usual address. A browser keeps what a page stores by its address. */
export const isMoved = ({ appId, proxy }: Pick<RunningApp, "appId" | "proxy">): boolean =>
  proxy?.url !== undefined && new URL(proxy.url).port !== `${getProxyPort(appId)}`;

/** An app's proxies take turns, so that each finds the port of the one before it free. */
const inTurn = (run: RunningApp, work: () => Promise<void>) =>
  withKeyedLock(`preview-proxy:${run.appId}`, work);

/** Makes sure that the run's proxy forwards to `originalUrl`, and announces it once it listens. */
export function ensurePreviewProxy(
  run: RunningApp,
  originalUrl: string,
  authToken?: string,
): Promise<void> {
  return inTurn(run, async () => {
    const { proxy } = run;
    // `run.proxy` is read inside the turn, as an earlier call may have replaced it. A proxy that
    // still starts also matches here: announcing does nothing yet, and `onStarted` does it later.
    // A failed one never matches, so the same address gets a fresh worker.
    if (proxy?.originalUrl === originalUrl && proxy.authToken === authToken && !proxy.failure) {
      announcePreviewProxy(run);
      return;
    }
    await terminate(run);
    // The run may have ended while the old worker was terminating; a worker started then would
    // belong to a run that is no longer registered.
    if (isCurrentRun(run)) run.proxy = startProxy(run, originalUrl, authToken);
  });
}

export function closePreviewProxy(run: RunningApp): Promise<void> {
  return inTurn(run, () => terminate(run));
}

/** Tells the machine and the windows where the preview is, if it is ready. */
export function announcePreviewProxy(run: RunningApp): void {
  const { proxy, mode } = run;
  if (!proxy?.url || !isCurrentRun(run)) return;
  const { url: appUrl, originalUrl } = proxy;
  run.output.announceProxyStarted({ appUrl, originalUrl, mode, isMoved: isMoved(run) });
}

async function terminate(run: RunningApp): Promise<void> {
  const { proxy } = run;
  // Cleared before the await, so that a late started line from the old worker fails the comparison
  // in `onStarted` and is not announced.
  run.proxy = undefined;
  if (proxy) shownServers.delete(new URL(proxy.originalUrl).origin);
  await proxy?.worker.terminate();
}

/** Our port for the app, and the next one beside another app, are none that its APIs know. */
function noteOrigins(run: RunningApp, preview: string, { origin, port }: URL): void {
  const isOurs = Number(port) === getAppPort(run.appId);
  // Both ends are excluded: `vitePort + 1` to `vitePort + 99` count, while `vitePort` itself
  // already is the usual address.
  const isNextOne = Number(port) > vitePort && Number(port) < vitePort + 100;
  // A local run on our port without a `usualPort` does not fall through to `vitePort`; it keeps
  // the server's own origin.
  const usualPort = isOurs && run.mode !== "cloud" ? run.usualPort : isNextOne && vitePort;
  const usual = usualPort ? `http://localhost:${usualPort}` : origin;
  // The page's server may pass requests on to APIs, with its own address.
  notePreviewOrigins(run.appId, usual, usualPort ? [preview, origin] : [preview]);
}

function startProxy(run: RunningApp, originalUrl: string, authToken: string | undefined) {
  const authBootstrapToken = randomUUID();
  const codeLoads = noCodeLoads();
  const worker = startPreviewProxyWorker(
    {
      targetOrigin: originalUrl,
      targetAddress: run.mode === "cloud" ? undefined : run.address,
      port: getProxyPort(run.appId),
      fallbackPortStart: getProxyFallbackPortStart(),
      maxPortAttempts: proxyPortAttempts,
      fixedHeaders: authToken ? { Authorization: `Bearer ${authToken}` } : {},
      authBootstrapToken,
      pageScriptsFolder,
      codeLoads,
    },
    {
      onStarted(url) {
        // `proxy` is declared further down, which works because worker events arrive only after
        // this function has returned.
        proxy.url = url;
        noteOrigins(run, url, new URL(originalUrl));
        if (run.proxy !== proxy) return;
        shownServers.set(new URL(originalUrl).origin, new URL(url).origin);
        announcePreviewProxy(run);
      },
      onWaiting: () => run.output.send({ type: "info", message: proxyWaitingLine }),
      onError(error) {
        // Makes `waitForAppPreviewReady` throw this error, and the next `ensurePreviewProxy` start
        // anew.
        proxy.failure = error;
        log.error(`Failed to start proxy for app ${run.appId}:`, error);
        const message = `[velkrin-studio-proxy-server] ${error.message}`;
        run.output.send({ type: "stderr", message });
      },
    },
  );
  const proxy: PreviewProxy = { worker, originalUrl, authToken, authBootstrapToken, codeLoads };
  return proxy;
}

interface ProxyEvents {
  onStarted(url: string): void;
  /** The port of the proxy is taken for now. */
  onWaiting?(): void;
  onError(error: Error): void;
}

export function startPreviewProxyWorker(
  workerData: ProxyWorkerData,
  { onStarted, onWaiting, onError }: ProxyEvents,
): Worker {
  const { targetOrigin, port, fallbackPortStart, maxPortAttempts } = workerData;
  // Thrown before a worker exists, so `ensurePreviewProxy` rejects and leaves the run without a
  // proxy.
  if (!/^https?:\/\//.test(targetOrigin)) {
    const message = "startProxy: targetOrigin must be absolute http/https URL";
    throw new VelkrinStudioError(message, ErrorKind.Validation);
  }
  log.info(`Starting proxy on port ${port}`);
  // Without the empty `execArgv`, the worker would inherit the Node flags of the host.
  return new Worker(workerFile("preview-proxy"), { workerData, execArgv: [] })
    .on("message", (line: string) => {
      log.info(`[proxy] ${line}`);
      if (line.startsWith(proxyStartedPrefix)) onStarted(line.slice(proxyStartedPrefix.length));
      if (line.endsWith(proxyWaitingLine)) onWaiting?.();
      if (!line.startsWith(proxyFailedPrefix)) return;
      log.error(`[proxy] failed to bind: ${line}`);
      // The app's own port counts as the first attempt, hence the 2: with fallbacks from 60000 and
      // 10 attempts, the last port named is 60008.
      const message = `Could not start the preview proxy: every port from ${port} to ${fallbackPortStart + maxPortAttempts - 2} is in use. Free up a port and restart the app.`;
      onError(new VelkrinStudioError(message, ErrorKind.Conflict));
    })
    .on("error", (error: Error) => {
      log.error("[proxy] error:", error);
      onError(error);
    })
    .on("exit", (code) => log.info(`[proxy] exit ${code}`));
}
